/*
 * Checks that a wildcard host mapping leads both a page and `net.fetch` to a local HTTPS server.
 * The server answers with the Host header it received, which shows that requests keep the URL's
 * name and not the mapped address.
 */
import assert from "node:assert/strict";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { after, test } from "node:test";
import { createCertificate } from "../../../service/certificate.ts";
import { runSettings } from "../../settings.ts";
import { stopBrowsers } from "../browser/browser.ts";
import { openPage } from "../fixture.ts";
import { net } from "./net.ts";

after(stopBrowsers);

test("pages and net.fetch reach mapped hosts and trust the run's certificate", async () => {
  const { certificate, key } = await createCertificate(["team.mapped.test"]);
  const server = createServer({ cert: certificate, key }, ({ headers }, response) =>
    response.end(headers.host),
  );
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  // Chromium takes the mapping as a command-line switch, so it must be set before the first page
  // opens.
  runSettings().network = { hosts: { "*.mapped.test": `127.0.0.1:${port}` }, certificate };

  const page = openPage();
  await page.loadURL("https://team.mapped.test/");
  assert.equal(
    await page.executeJavaScript("document.body.innerText + isSecureContext"),
    "team.mapped.testtrue",
  );
  assert.equal(await (await net.fetch("https://team.mapped.test/")).text(), "team.mapped.test");
  // The wildcard maps this host too, but the certificate names only `team.mapped.test`.
  await assert.rejects(net.fetch("https://other.mapped.test/"), /ERR_CERT_COMMON_NAME_INVALID/);
  page.close();
  server.close();
  server.closeAllConnections();
});
