# The servers of CTestServers.h, for the files of the current folder. Prints their ports.
import base64, http.server, os, socket, socketserver, ssl, struct, subprocess, threading, time

class Http(http.server.SimpleHTTPRequestHandler):
    def do_GET(self):
        name = self.path.lstrip('/')
        open('requests', 'a').write(name + '\n')
        if name == 'broken':
            self.send_error(500)
        elif name == 'silent':
            time.sleep(1000)
        elif name == 'cut':
            self.send_response(200)
            self.send_header('Content-Length', '1000')
            self.end_headers()
            self.wfile.write(b'half')
        elif name.startswith('private/') and self.headers.get('Authorization') != 'Basic ' + base64.b64encode(b'user:secret').decode():
            self.send_response(401)
            self.send_header('WWW-Authenticate', 'Negotiate')
            self.send_header('WWW-Authenticate', 'Basic realm="r"')
            self.send_header('Content-Length', '0')
            self.end_headers()
        elif name.startswith('ntlm/'):
            self.send_response(401)
            self.send_header('WWW-Authenticate', 'NTLM')
            self.send_header('Content-Length', '0')
            self.end_headers()
        else:
            super().do_GET()
    def log_message(self, *arguments): pass

class Ftp(socketserver.StreamRequestHandler):
    def say(self, text): self.wfile.write((text + '\r\n').encode())
    def handle(self):
        folder = ''
        self.say('220 ready')
        for line in self.rfile:
            command, _, argument = line.decode().strip().partition(' ')
            name = os.path.join(folder, argument)
            if command == 'USER': user = argument; self.say('331 password')
            elif command == 'PASS': self.say('230 in' if (user, argument) == ('user', 'secret') else '530 no')
            elif command == 'PWD': self.say('257 "/"')
            elif command == 'CWD' and argument == 'closed': return
            elif command == 'CWD': folder = name; self.say('250 there')
            elif command == 'PASV':
                listener = socket.create_server(('127.0.0.1', 0))
                port = listener.getsockname()[1]
                self.say('227 (127,0,0,1,%d,%d)' % (port >> 8, port & 255))
            elif command == 'RETR' and not os.path.isfile(name): self.say('550 none')
            elif command in ('RETR', 'STOR'):
                self.say('150 here')
                data = listener.accept()[0]
                if command == 'RETR': data.sendall(open(name, 'rb').read())
                else: open(name, 'wb').write(data.makefile('rb').read())
                data.close()
                self.say('226 done')
            elif command == 'QUIT': self.say('221 bye'); return
            else: self.say('200 fine')

class Tftp(socketserver.BaseRequestHandler):
    def handle(self):
        packet, _ = self.request
        request, (name, _, *options) = packet[1], packet[2:].split(b'\0')
        name = name.decode().lstrip('/')
        peer = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        peer.connect(self.client_address)
        if request == 1:
            if name == 'broken': peer.send(b'\0\5\0\x09odd\0'); return
            if not os.path.isfile(name): peer.send(b'\0\5\0\1none\0'); return
            content = open(name, 'rb').read()
            if b'tsize' in options: peer.send(b'\0\6tsize\0%d\0' % len(content)); peer.recv(600)
            for start in range(0, len(content) + 1, 512):
                peer.send(struct.pack('!HH', 3, (start // 512 + 1) & 0xFFFF) + content[start:start + 512])
                peer.recv(600)
        else:
            content, block = b'', b'x' * 512
            peer.send(b'\0\4\0\0')
            while len(block) == 512:
                data = peer.recv(600)
                block = data[4:]
                content += block
                if len(block) < 512: open(name, 'wb').write(content)
                peer.send(b'\0\4' + data[2:4])

socketserver.ThreadingMixIn.daemon_threads = True
socketserver.BaseServer.handle_error = lambda *arguments: None
servers = [http.server.ThreadingHTTPServer(('127.0.0.1', 0), Http), http.server.ThreadingHTTPServer(('127.0.0.1', 0), Http),
           socketserver.ThreadingTCPServer(('127.0.0.1', 0), Ftp), socketserver.ThreadingUDPServer(('127.0.0.1', 0), Tftp)]
ocsp = 0
if os.path.exists('server.key'):
    open('chain', 'w').write(open('server').read() + open('intermediate').read())
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain('chain', 'server.key')
    servers[1].socket = context.wrap_socket(servers[1].socket, server_side=True, do_handshake_on_connect=False)
if os.path.exists('index'):
    responder = subprocess.Popen(['openssl', 'ocsp', '-index', 'index', '-port', '0', '-rsigner', 'intermediate', '-rkey', 'intermediate.key',
                                  '-CA', 'intermediate', '-ignore_err'], stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
    ocsp = int(responder.stdout.readline().split(b']:')[1].split()[0])
for server in servers: threading.Thread(target=server.serve_forever).start()
print(*[server.server_address[1] for server in servers], ocsp, flush=True)
