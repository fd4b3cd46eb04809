/** macOS finds an app's universal links by these. The signing tool adds them only to sandboxed apps. */
const IDENTITY = ["com.apple.application-identifier", "com.apple.developer.team-identifier"];

/**
 * Copies the app's identity from its provisioning profile into the entitlements. The profile is a signed message
 * that contains its property list as plain text.
 */
export function addAppIdentity(entitlements: string, profile: string): string {
  const entries = IDENTITY.map((name) => {
    const [entry] = new RegExp(`<key>${name}</key>\\s*<string>[^<]+</string>`).exec(profile) ?? [];
    if (!entry) throw new Error(`The provisioning profile does not contain ${name}`);
    return entry;
  });
  return entitlements.replace("<dict>", `<dict>\n${entries.join("\n")}`);
}
