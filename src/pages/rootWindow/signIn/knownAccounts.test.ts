/*
 * Checks `selectKnownAccounts` with accounts that occur in several places under different e-mail
 * addresses.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { INITIAL_STATE } from "../../../store/store.shared.ts";
import { selectKnownAccounts } from "./knownAccounts.ts";

test("lists the active account first, fills in missing e-mail addresses, and holds no token", () => {
  const account = (userHash: string, email: string) => ({ userHash, email, accessToken: "token" });
  const serverOf = (accountUserHash?: string) => ({
    accountUserHash,
    accountEmail: `${accountUserHash}@server`,
  });
  // The active address of `mara` wins over the stored one and the server's. The empty address of
  // `jonah` is filled from the server, `noor` is known only as a workspace owner, and the server
  // without an owner adds nothing.
  const accounts = selectKnownAccounts({
    palvix: {
      ...INITIAL_STATE.palvix,
      ...account("mara", "mara@active"),
      accounts: [account("jonah", ""), account("mara", "mara@stored")],
    },
    servers: ["noor", undefined, "jonah", "mara"].map(serverOf),
  });
  assert.deepEqual(
    accounts.map(({ email }) => email),
    ["mara@active", "jonah@server", "noor@server"],
  );
  assert.doesNotMatch(JSON.stringify(accounts), /"token"/);
});
