/*
 * Runs the shared account fault test with seed 3, unlinked.
 */
import { testAccountsUnderFaults } from "./support/accounts/accountFaults.ts";

await testAccountsUnderFaults({ seed: 3, isLinked: false });
