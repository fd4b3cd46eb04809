/*
 * Turns the service's account list into the workspace entries that the store keeps. The account's
 * records are validated one by one, their hosts are worked out from the label and the listed
 * server, and the results are sorted. An identity problem such as a bad label throws and costs
 * that one record, whereas an unusable server, custom domain or logo is replaced by a default.
 */
import { tryParseUrl } from "../../../lang/urls.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import {
  isWorkspaceUserRecord,
  type PalvixAccountList,
} from "../../../palvixProtocol/bootstrapAccounts.shared.ts";
import { buildPalvixPartition, buildPalvixServerId } from "../../../servers/serverIdentity.shared.ts";
import {
  getRootDomain,
  getZorbelAuthAuthorityForWorkspaceHostname,
  getZorbelAuthRootDomainForHostname,
  getZorbelAuthRootDomainForProductRoot,
  hasRequiredProductionWorkspaceAuthorityBinding,
  isDirectLoopbackHostname,
  isHttpsOrLoopbackUrl,
  isLoopbackHost,
  isZorbelAuthAuthorityHostname,
  parseWorkspaceServerAuthority,
  tryParseServerUrl,
} from "../../../servers/serviceHosts.shared.ts";
import type { WorkspaceEntry } from "../../../store/accounts/accounts.shared.ts";
import { extractLinkedAccounts } from "./accountCalls.ts";

const logger = createLogger("palvix/api");

const getAuthRoot = () => getZorbelAuthRootDomainForProductRoot(getRootDomain());

/**
 * The label counts as valid if an authority is found for the full host name that it would form
 * under this root.
 */
function isWorkspaceUnder(root: string, subdomain: string): boolean {
  return getZorbelAuthAuthorityForWorkspaceHostname(`${subdomain}.${root}`, subdomain) !== undefined;
}

function isValidWorkspaceSubdomain(subdomain: string): boolean {
  return isWorkspaceUnder(getAuthRoot(), subdomain);
}

/** A server that is not loopback or an authority of this environment is replaced with the auth root. */
function resolveWorkspaceServerRoot(listedUrl: string | undefined, subdomain: string) {
  const authRoot = getAuthRoot();
  // A missing or unparsable URL leaves empty strings, so the checks below need no separate case
  // for undefined.
  const { hostname = "", host = "", port = "" } = parseWorkspaceServerAuthority(listedUrl ?? "") ?? {};
  if (isDirectLoopbackHostname(hostname)) return { canonicalRoot: host, serverUrl: host };
  // The label is taken off because the chat URL puts it back: "larkspur.localhost:3000" gives the
  // root "localhost:3000". Another workspace's label does not match and falls through to the auth
  // root.
  if (hostname === `${subdomain}.localhost`) {
    const root = port ? `localhost:${port}` : "localhost";
    return { canonicalRoot: root, serverUrl: root };
  }
  // All three conditions matter: the host is an authority, it belongs to this environment's auth
  // root, and the label is valid under it.
  const isOwnAuthority =
    isZorbelAuthAuthorityHostname(hostname) &&
    getZorbelAuthRootDomainForHostname(hostname) === authRoot &&
    isWorkspaceUnder(hostname, subdomain);
  // The canonical root ignores the listed authority, so a regional server changes where the
  // session is obtained but not the chat URL or the ids built from it.
  return { canonicalRoot: authRoot, serverUrl: isOwnAuthority ? host : authRoot };
}

/**
 * The flag is set when the workspace itself is on loopback. Without it, a record cannot point to a
 * local port over plain http.
 */
function isAllowedUrl(url: URL, allowLoopbackHttp: boolean): boolean {
  return allowLoopbackHttp ? isHttpsOrLoopbackUrl(url) : url.protocol === "https:";
}

function buildWorkspaceDisplayUrl(
  subdomain: string,
  domain: string,
  customDomain: string | null | undefined,
  allowLoopbackHttp: boolean,
): string {
  const custom = tryParseServerUrl(customDomain ?? "");
  // Only the origin is kept, without path or query. An unusable custom domain is no error, since
  // the label's own address still works.
  if (custom && isAllowedUrl(custom, allowLoopbackHttp)) return custom.origin;
  return new URL(`https://${subdomain}.${domain}`).origin;
}

function resolveWorkspaceLogoUrl(path: string | undefined, allowLoopbackHttp: boolean): string {
  if (!path) return "";
  const absolute = tryParseUrl(path);
  if (absolute) return isAllowedUrl(absolute, allowLoopbackHttp) ? path : "";
  return URL.parse(path, `https://${getRootDomain()}`)?.href ?? "";
}

/** Throws if the record does not describe a workspace that is safe to open. It is never repaired. */
export function toWorkspaceEntry(
  record: unknown,
  accountEmail: string,
  accountUserHash: string,
): WorkspaceEntry {
  if (!isWorkspaceUserRecord(record)) throw new Error("Malformed workspace record");
  const { workspace, workspace_user_id: workspaceUserId } = record;
  // Normalized before any check or use, because the server id and the partition are derived from a
  // URL that contains it. " LarkSpur " and "larkspur" must give the same workspace.
  const subdomain = workspace.subdomain.trim().toLowerCase();
  if (!isValidWorkspaceSubdomain(subdomain)) throw new Error("Invalid workspace subdomain");
  // Looks at the listed URL and not the resolved one. Resolving may already have swapped an
  // unsuitable server for the auth root, which would hide the mismatch.
  if (!hasRequiredProductionWorkspaceAuthorityBinding(subdomain, workspace.server?.url)) {
    throw new Error("Reserved workspace subdomain");
  }

  const { canonicalRoot, serverUrl } = resolveWorkspaceServerRoot(workspace.server?.url, subdomain);
  // Taken from the resolved root, so a listed server that was replaced cannot switch on the
  // loopback exception.
  const isLoopback = isLoopbackHost(parseWorkspaceServerAuthority(canonicalRoot)?.hostname ?? "");
  const chatUrl = `https://${subdomain}.${canonicalRoot}/`;
  // A label before an IP address is no host name.
  if (!tryParseUrl(chatUrl)) throw new Error("Invalid workspace URL");

  const { domain, custom_domain: customDomain, logomark } = workspace;
  return {
    serverId: buildPalvixServerId(workspaceUserId, chatUrl)!,
    partition: buildPalvixPartition(workspaceUserId, chatUrl)!,
    workspaceId: workspace.workspace_id,
    workspaceUserId,
    subdomain,
    workspaceName: workspace.name,
    chatUsername: "",
    chatUserId: "",
    isOwner: record.is_owner,
    domain: canonicalRoot,
    serverUrl,
    chatUrl,
    displayUrl: buildWorkspaceDisplayUrl(subdomain, domain || getRootDomain(), customDomain, isLoopback),
    logoUrl: logomark?.is_default === true ? "" : resolveWorkspaceLogoUrl(logomark?.full_path, isLoopback),
    primaryColor: "",
    unreadCount: record.unread_notification_count + (record.unread_message_count ?? 0),
    accountEmail,
    accountUserHash,
  };
}

/** Returns one account's workspaces in the order that the user gave them on the service. */
export function collectWorkspaceEntries(
  response: PalvixAccountList,
  email: string,
  userHash: string,
): WorkspaceEntry[] {
  return extractLinkedAccounts(response)
    .flatMap((account) => (account.user_hash === userHash ? account.workspace_user : []))
    .flatMap((record) => {
      // The try block surrounds a single record, so a malformed one is logged and left out while
      // the rest of the account still loads.
      try {
        const entry = toWorkspaceEntry(record, email, userHash);
        // Records without an order go last. Two of them differ by 0, so the sort falls through to
        // the workspace user id and does not depend on the order of the response.
        return [{ entry, order: record.order ?? Number.MAX_SAFE_INTEGER }];
      } catch (error) {
        logger.warn("Skipped a malformed workspace in the account response", error);
        return [];
      }
    })
    .sort(
      (left, right) => left.order - right.order || left.entry.workspaceUserId - right.entry.workspaceUserId,
    )
    .map(({ entry }) => entry);
}
