#!/usr/bin/env python3
"""Makes the description tables and the typed classes of the configuration objects.

    generate.py --check FILE.def...            reads the files and prints their totals
    generate.py --out DIR --name NAME FILE.def...
"""

import argparse
import sys

import definitions


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('--check', action='store_true')
    parser.add_argument('--out')
    parser.add_argument('--name', default='MixMib')
    parser.add_argument('files', nargs='+')
    options = parser.parse_args()

    groups, errors = definitions.read_groups(options.files)
    if errors:
        sys.exit('\n'.join(errors))
    if options.check:
        print(', '.join(f'{name} {count}' for name, count in definitions.totals(groups).items()))


if __name__ == '__main__':
    main()
