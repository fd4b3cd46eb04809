import assert from "node:assert/strict";
import { type RequestOptions, request } from "node:https";
import { after, before, test } from "node:test";
import type { Fault } from "./faults.ts";
import { type Service, startService } from "./service.ts";
import { WORKSPACES, workspaceUrl } from "./workspaces.ts";

const [workspace] = WORKSPACES;
const host = new URL(workspaceUrl(workspace!)).hostname;
let service: Service;

before(async () => {
  service = await startService();
});
after(() => service.stop());

/** Sends a request as the application does: through the host mapping, trusting only the run's certificate. */
function get(path: string, options: RequestOptions = {}): Promise<{ status?: number; body: string }> {
  const [address, port] = service.network.hosts["*.palvix.test"]!.split(":");
  return new Promise((resolve, reject) => {
    const outgoing = request(
      {
        host: address,
        port,
        servername: host,
        path,
        headers: { host },
        ca: service.network.certificate,
        agent: false,
        ...options,
      },
      (response) => {
        let body = "";
        response.setEncoding("utf8").on("data", (part) => {
          body += part;
        });
        response.on("end", () => resolve({ status: response.statusCode, body }));
        response.on("error", reject);
      },
    );
    outgoing.on("error", reject).end();
  });
}

test("serves a workspace's page and assets over a self-signed certificate that clients must trust", async () => {
  const { status, body } = await get("/inbox");
  assert.equal(status, 200);
  assert.match(body, new RegExp(`<title>${workspace!.name}</title>`));
  for (const asset of ["workspace.js", "workspace.css", "logo.svg"]) {
    assert.equal((await get(`/assets/${asset}`)).status, 200, asset);
  }
  await assert.rejects(get("/inbox", { ca: undefined }), /self-signed certificate/);
  assert.equal(service.requests[0]?.url, `https://${host}/inbox`);
});

test("a fault affects only its host and path, and only until it is removed", async () => {
  const faults: [Fault, RegExp][] = [
    [{ kind: "reset" }, /ECONNRESET/],
    [{ kind: "truncate" }, /aborted/],
  ];
  for (const [fault, error] of faults) {
    const undo = service.injectFault({ host, path: "/documents" }, fault);
    await assert.rejects(get("/documents"), error);
    assert.equal((await get("/inbox")).status, 200);
    undo();
    assert.equal((await get("/documents")).status, 200);
  }
  const undo = service.injectFault({ host }, { kind: "respond", status: 503, body: "Down for a moment" });
  assert.deepEqual(await get("/"), { status: 503, body: "Down for a moment" });
  undo();
});

test("refuses connections while offline, then listens on the same port again", async () => {
  const goOnline = await service.goOffline();
  await assert.rejects(get("/"), /ECONNREFUSED/);
  await goOnline();
  assert.equal((await get("/")).status, 200);
});
