#!/usr/bin/python3
# Passes for OpenCode 1.18.34: it knows its version, and its server tells its models to whoever has the password.
import base64, http.server, json, os, sys

if sys.argv[1:] == ["--version"]:
    print("1.18.34")
    sys.exit()
assert sys.argv[1:] == ["serve", "--hostname", "127.0.0.1", "--port", "0"]
login = "opencode:" + os.environ["OPENCODE_SERVER_PASSWORD"]

models = {
    "m": {"id": "m", "providerID": "p", "name": "M", "status": "active",
          "variants": {"high": {}, "low": {"disabled": True}}},
    "old": {"id": "old", "providerID": "p", "name": "O", "status": "deprecated"},
}


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def do_GET(self):
        allowed = self.headers["Authorization"] == "Basic " + base64.b64encode(login.encode()).decode()
        self.send_response(200 if allowed and self.path.startswith("/config/providers?directory=%2F") else 401)
        self.send_header("Content-Type", "application/json; charset=utf-8")
        self.send_header("Transfer-Encoding", "chunked")
        self.end_headers()
        body = json.dumps({"providers": [{"id": "p", "name": "x", "models": models}], "default": {"p": "m"}}).encode()
        for piece in body[:50], body[50:], b"":
            self.wfile.write(b"%x\r\n%s\r\n" % (len(piece), piece))


server = http.server.HTTPServer(("127.0.0.1", 0), Handler)
print("starting", flush=True)
print("opencode server listening on http://127.0.0.1:%d" % server.server_port, flush=True)
server.serve_forever()
