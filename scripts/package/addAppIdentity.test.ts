/*
 * Checks addAppIdentity against the repository's own mac entitlements: both identity entries must
 * become the first keys of its dict, and a profile without them must be refused.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { addAppIdentity } from "./addAppIdentity.ts";

const entitlements = readFileSync(new URL("../../packaging/entitlements.mac.plist", import.meta.url), "utf8");

test("adds the profile's application and team to the entitlements", () => {
  // The stray bytes around the XML imitate the signed message that wraps a real profile's property
  // list.
  const profile = `0\x82\x30<dict><key>Entitlements</key><dict>
    <key>com.apple.application-identifier</key>
    <string>AB12CD34EF.ai.palvix.desktop</string>
    <key>com.apple.developer.team-identifier</key>
    <string>AB12CD34EF</string></dict></dict>\x00\xa0`;
  // Whitespace is stripped first, so only the order of the keys counts, not indentation.
  assert.match(
    addAppIdentity(entitlements, profile).replaceAll(/\s/g, ""),
    /<plistversion="1\.0"><dict><key>com\.apple\.application-identifier<\/key><string>AB12CD34EF\.ai\.palvix\.desktop<\/string><key>com\.apple\.developer\.team-identifier<\/key><string>AB12CD34EF<\/string><key>com\.apple\.developer\.associated-domains<\/key>/,
  );
  assert.throws(() => addAppIdentity(entitlements, "<dict/>"), /does not contain com\.apple\.application-id/);
});
