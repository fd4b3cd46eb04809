import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { parseArgs } from "node:util";
import { Arch, type Configuration, Platform, build as pack } from "electron-builder";
import description from "../electron-builder.json" with { type: "json" };
import manifest from "../package.json" with { type: "json" };
import { BuildFailure } from "./build/buildFailure.ts";
import { build } from "./build.ts";
import { addAppIdentity } from "./package/addAppIdentity.ts";
import { type Edition, planPackage, readAppImageSigningKey } from "./package/packagePlan.ts";
import { signAppImage } from "./package/signAppImage.ts";
import { REPOSITORY } from "./repository.ts";

/*
 * npm run package -- [--edition mac|mas|win|linux] [--dir] [--release] [--out folder]
 * --dir stops at the unpacked folder. --release fails without the native helpers or without signing.
 */

const PLATFORMS = { mac: Platform.MAC, mas: Platform.MAC, win: Platform.WINDOWS, linux: Platform.LINUX };
const OWN_EDITIONS: Partial<Record<string, Edition>> = { darwin: "mac", win32: "win" };

const { values } = parseArgs({
  options: {
    edition: { type: "string", default: OWN_EDITIONS[process.platform] ?? "linux" },
    dir: { type: "boolean", default: false },
    release: { type: "boolean", default: false },
    out: { type: "string", default: path.join(REPOSITORY, description.directories.output) },
  },
});

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}

if (!Object.hasOwn(PLATFORMS, values.edition))
  fail(`--edition must be one of ${Object.keys(PLATFORMS).join(", ")}.`);
const edition = values.edition as Edition;
const architectures = edition === "linux" ? [process.arch as "x64" | "arm64"] : (["x64", "arm64"] as const);
const { options, helpers, missing } = planPackage({
  edition,
  architectures,
  isRelease: values.release,
  root: REPOSITORY,
  environment: process.env,
});
if (missing.length > 0) {
  const list = missing.map((item) => `\n  ${item}`).join("");
  if (values.release) fail(`A release cannot be built without:${list}`);
  console.warn(`This package is not fit for release. It lacks:${list}`);
}

const output = path.resolve(values.out);
const application = path.join(output, "application");
try {
  await build({ production: true, into: application });
} catch (failure) {
  if (!(failure instanceof BuildFailure)) throw failure;
  await failure.print();
  process.exit(1);
}

if (edition === "mac" && typeof options.provisioningProfile === "string") {
  const read = (file: string) => readFileSync(path.join(REPOSITORY, file), "latin1");
  const entitlements = path.join(output, "entitlements.mac.plist");
  writeFileSync(
    entitlements,
    addAppIdentity(read(description.mac.entitlements), read(options.provisioningProfile)),
  );
  options.entitlements = entitlements;
}

const platform = PLATFORMS[edition];
// The "dir" target always builds the "mac" section. Without a signing identity, "mas" stops at the folder too.
const target = edition === "mas" ? "mas" : values.dir ? "dir" : null;
const made = await pack({
  projectDir: REPOSITORY,
  targets: platform.createTarget(target, ...architectures.map((name) => Arch[name])),
  publish: "never",
  // Merged into electron-builder.json.
  config: {
    directories: { app: application, output },
    electronDist: process.env.ELECTRON_OVERRIDE_DIST_PATH,
    extraResources: helpers,
    [edition]: options,
    // `mas.publish` alone does not keep the update feed out of the store edition.
    ...(edition === "mas" && { publish: null }),
    // Flipping fuses breaks Electron's ad hoc signature. Renewing it takes `codesign`, which only macOS has.
    electronFuses: { resetAdHocDarwinSignature: process.platform === "darwin" },
    // Everything is bundled. Returning false from `beforeBuild` keeps electron-builder from rebuilding and
    // collecting node_modules, but the hook is only called while `npmRebuild` is on.
    npmRebuild: true,
    beforeBuild: () => false,
  } satisfies Configuration,
});
const signingKey = readAppImageSigningKey(process.env);
const appImage = made.find((file) => file.endsWith(".AppImage"));
if (appImage && signingKey) {
  writeFileSync(`${appImage}.sig.v1`, signAppImage(manifest.version, readFileSync(appImage), signingKey));
  made.push(`${appImage}.sig.v1`);
}
console.log(["Packaged:", ...(made.length > 0 ? made : [output])].join("\n  "));
