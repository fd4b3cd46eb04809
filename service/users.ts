import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";

export interface User {
  readonly userId: number;
  readonly userHash: string;
  readonly name: string;
  readonly email: string;
}

export function createUser(userId: number, name: string): User {
  const words = name.toLowerCase().split(" ");
  return { userId, name, userHash: words.join("-"), email: `${words.join(".")}@${DEVELOPMENT_ROOT}` };
}

/** Signed in to a new development profile. */
export const MARA = createUser(1, "Mara Lindqvist");
/** Shares one workspace with Mara, and has a regional one. */
export const JONAH = createUser(2, "Jonah Weiss");
/** Has no workspace yet. */
export const NOOR = createUser(3, "Noor Haddad");

export const USERS: readonly User[] = [MARA, JONAH, NOOR];

export const findUser = (userHash: string | null | undefined) =>
  USERS.find((user) => user.userHash === userHash);
