import { test } from "node:test";
import { checkAccountsUnderFaults } from "./support/accountFaults.ts";

test("kills and faults leave each linked account signed in, or signed out and revoked", (t) =>
  checkAccountsUnderFaults(t, { seed: 4, isLinked: true }));
