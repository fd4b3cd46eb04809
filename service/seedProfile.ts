import { mkdirSync, readFileSync } from "node:fs";
import { app } from "electron";
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { openDatabase } from "../src/state/database/database.ts";
import { writeRawRow } from "../src/state/database/rows.ts";
import {
  MAX_PERSISTED_STATE_BYTES,
  STATE_KEY,
  serializeStateEnvelope,
} from "../src/state/database/stateEnvelope.ts";
import { createSignedInState } from "./signedInState.ts";
import { WORKSPACE_SERVERS } from "./workspaces.ts";

/*
 * Seeds a new development profile with the sample workspaces and the account whose tokens are on stdin:
 * node --import ./runtime/register.ts service/seedProfile.ts <folder>
 *
 * The tokens are written as plain text, because only the application can reach the OS credential store. It
 * encrypts them at its first start.
 */
const [folder] = process.argv.slice(2);
if (folder === undefined) throw new Error("Missing argument: the profile folder");

mkdirSync(folder, { recursive: true, mode: 0o700 });
app.setPath("userData", folder);
const account = JSON.parse(readFileSync(0, "utf8"));
const values = createSignedInState(DEVELOPMENT_ROOT, [account], WORKSPACE_SERVERS);
const row = serializeStateEnvelope({ values, needsStorageSanitization: false });
writeRawRow(openDatabase(), STATE_KEY, row, MAX_PERSISTED_STATE_BYTES);
