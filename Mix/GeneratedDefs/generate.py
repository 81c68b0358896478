#!/usr/bin/env python3
"""Makes the description tables and the typed classes of the configuration objects.

    generate.py --check FILE.def...            reads the files and prints their totals
    generate.py --out DIR --name NAME FILE.def...
                                               writes the description JxTech::g_stNAME (DIR/NAME.h, NAME.cpp)
                                               and the classes of each group (DIR/Group.h)
"""

import argparse
import pathlib
import sys

sys.dont_write_bytecode = True  # The source tree stays clean.

import classes
import definitions
import tables


def write(path, text):
    """Leaves an unchanged file alone, so that only the changed group's service is compiled again."""
    if not path.exists() or path.read_text(encoding='utf-8') != text:
        path.write_text(text, encoding='utf-8')


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('--check', action='store_true')
    parser.add_argument('--out', type=pathlib.Path)
    parser.add_argument('--name', default='MixMib')
    parser.add_argument('files', nargs='+')
    options = parser.parse_args()

    groups, errors = definitions.read_groups(options.files)
    if errors:
        sys.exit('\n'.join(errors))
    if options.check:
        print(', '.join(f'{name} {count}' for name, count in definitions.totals(groups).items()))
    if options.out:
        options.out.mkdir(parents=True, exist_ok=True)
        write(options.out / f'{options.name}.h', tables.header(options.name))
        write(options.out / f'{options.name}.cpp', tables.source(groups, options.name))
        for group in groups:
            write(options.out / f'{group.name}.h', classes.header(group))


if __name__ == '__main__':
    main()
