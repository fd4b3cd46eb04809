import { testAccountsUnderFaults } from "./support/accountFaults.ts";

await testAccountsUnderFaults({ seed: 3, isLinked: false });
