import { createPrivateKey, createPublicKey, type KeyObject } from "node:crypto";
import { existsSync } from "node:fs";
import path from "node:path";
import { parsePublicKeySetting } from "../../src/updates/install/publicKeySetting.ts";

/* Decides what goes into a package besides the application, and what a release may not lack. */

export type Edition = "mac" | "mas" | "win" | "linux";

const MAC_HELPERS = ["mic-check", "notch-probe", "island-panel", "agent-desktop", "aswebauth.node"];

/** These programs are built outside this repository and placed in native/<platform>-<architecture>/. */
const NATIVE_HELPERS: Readonly<Record<Edition, readonly string[]>> = {
  mac: MAC_HELPERS,
  mas: MAC_HELPERS,
  win: ["zorbel-helper.exe", "agent-desktop.exe"],
  linux: ["agent-desktop"],
};

const PLATFORMS = { mac: "darwin", mas: "darwin", win: "win32", linux: "linux" } as const;

/** Each list is one complete way to give electron-builder the credentials for notarisation. */
const NOTARY_CREDENTIALS = [
  ["APPLE_API_KEY", "APPLE_API_KEY_ID", "APPLE_API_ISSUER"],
  ["APPLE_ID", "APPLE_APP_SPECIFIC_PASSWORD", "APPLE_TEAM_ID"],
  ["APPLE_KEYCHAIN_PROFILE"],
];

export interface PackageRequest {
  readonly edition: Edition;
  readonly architectures: readonly string[];
  readonly isRelease: boolean;
  /** The folder that contains native/ and packaging/. */
  readonly root: string;
  readonly environment: NodeJS.ProcessEnv;
}

export interface PackagePlan {
  /** Added to the edition's section of electron-builder.json. */
  readonly options: Record<string, unknown>;
  /** Copies the helpers that are present into the resources folder. */
  readonly helpers: { from: string; to: string; filter: string[] }[];
  /** The missing parts. A release must not be built unless this is empty. */
  readonly missing: string[];
}

/** Returns undefined unless the environment holds both halves of one Ed25519 key pair. */
export function readAppImageSigningKey(environment: NodeJS.ProcessEnv): KeyObject | undefined {
  try {
    const privateKey = createPrivateKey(environment.ZORBEL_LINUX_UPDATE_PRIVATE_KEY!.replaceAll("\\n", "\n"));
    const publicKey = createPublicKey(parsePublicKeySetting(environment.ZORBEL_LINUX_UPDATE_PUBLIC_KEY)!);
    const isPair = publicKey.asymmetricKeyType === "ed25519" && publicKey.equals(createPublicKey(privateKey));
    return isPair ? privateKey : undefined;
  } catch {
    return undefined;
  }
}

export function planPackage(request: PackageRequest): PackagePlan {
  const { edition, architectures, isRelease, root, environment } = request;
  const folder = (architecture: string) => `native/${PLATFORMS[edition]}-${architecture}`;
  const isMissing = (file: string) => !existsSync(path.join(root, file));
  const findMissing = (name: string) =>
    architectures.map((each) => `${folder(each)}/${name}`).filter(isMissing);
  const missing = NATIVE_HELPERS[edition].flatMap(findMissing);
  const present = NATIVE_HELPERS[edition].filter((name) => findMissing(name).length === 0);
  // biome-ignore lint/suspicious/noTemplateCurlyInString: electron-builder expands this macro
  const from = path.join(root, folder("${arch}"));
  const helpers = present.length > 0 ? [{ from, to: ".", filter: present }] : [];

  const options: Record<string, unknown> = { forceCodeSigning: isRelease && edition !== "linux" };
  // Without the keys an AppImage can never update itself, and no older one accepts it.
  if (edition === "linux" && !readAppImageSigningKey(environment)) {
    missing.push("an Ed25519 key pair in ZORBEL_LINUX_UPDATE_PUBLIC_KEY and ZORBEL_LINUX_UPDATE_PRIVATE_KEY");
  }
  if (PLATFORMS[edition] !== "darwin") return { options, helpers, missing };

  options.binaries = present.map((name) => `Contents/Resources/${name}`);
  const profile = `packaging/${edition}.provisionprofile`;
  if (!isMissing(profile)) options.provisioningProfile = profile;
  else {
    missing.push(profile);
    // macOS refuses to launch an app that claims associated domains without a provisioning profile.
    if (edition === "mac") options.entitlements = "packaging/entitlements.mac.inherit.plist";
  }
  if (edition === "mac" && !NOTARY_CREDENTIALS.some((names) => names.every((name) => environment[name]))) {
    missing.push(`notarisation credentials (${NOTARY_CREDENTIALS[0]!.join(", ")})`);
  }
  return { options, helpers, missing };
}
