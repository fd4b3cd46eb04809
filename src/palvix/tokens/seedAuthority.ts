import type { Undo } from "../../lang/undo.shared.ts";

/** Lets a sign-out invalidate the token rotations and cookie seeding that are already under way. */
export function createSeedAuthority() {
  /** A suspension without a user hash covers all accounts. */
  const suspensions = new Set<{ readonly userHash: string | undefined }>();
  const accountAuthorities = new Map<string, object>();

  return {
    /** Suspends one account, or all of them. Returns the function that ends this suspension. */
    suspendWorkspaceAuthSeeding(userHash?: string): Undo {
      if (userHash === undefined) accountAuthorities.clear();
      else accountAuthorities.delete(userHash);
      const suspension = { userHash };
      suspensions.add(suspension);
      return () => void suspensions.delete(suspension);
    },

    /** Returns a check that is true until the account is next suspended, and false from then on. */
    captureWorkspaceSeedAuthority(userHash: string): () => boolean {
      const isSuspended = [...suspensions].some(
        (suspension) => (suspension.userHash ?? userHash) === userHash,
      );
      if (isSuspended) return () => false;
      const authority = accountAuthorities.get(userHash) ?? {};
      accountAuthorities.set(userHash, authority);
      return () => accountAuthorities.get(userHash) === authority;
    },
  };
}

export const { suspendWorkspaceAuthSeeding, captureWorkspaceSeedAuthority } = createSeedAuthority();
