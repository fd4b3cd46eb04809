/*
 * Decides whether a URL's scheme may leave the app. The order matters: hard denials win over the
 * built-in list, that list over a stored answer, and the dialog comes last.
 */
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { askForOpeningExternalProtocol } from "../../rootWindow/messageBoxes.ts";
import {
  canRememberExternalProtocolApproval,
  isHardDeniedExternalProtocol,
  setExternalProtocolPermission,
} from "../../state/settings/externalProtocols.ts";
import { externalProtocolsAtom } from "../../state/settings/workspaceSettings.shared.ts";
import { isAtomPolicyLocked } from "../../store/atomSync.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";

/**
 * The colons are needed because URL.protocol includes one.
 */
const ALWAYS_ALLOWED_PROTOCOLS = ["http:", "https:", "mailto:", "tel:"];

/** Resolves to true if the URL may be handed to the OS. Asks the user about a scheme that is not known. */
export async function isProtocolAllowed(rawUrl: string): Promise<boolean> {
  const url = tryParseUrl(rawUrl);
  if (!url || isHardDeniedExternalProtocol(url.protocol)) return false;
  const { protocol } = url;
  if (ALWAYS_ALLOWED_PROTOCOLS.includes(protocol)) return true;

  // A refusal may be remembered for any scheme, an approval only where the settings allow it. The
  // test guards reading as well as writing, so a stored approval that may not be remembered is
  // ignored and the user is asked again.
  const canBeRemembered = (allowed: boolean) => !allowed || canRememberExternalProtocolApproval(protocol);
  const remembered = desktopStore.get(externalProtocolsAtom)[protocol];
  if (remembered !== undefined && canBeRemembered(remembered)) return remembered;

  const canRemember = !isAtomPolicyLocked("externalProtocols");
  const { allowed, dontAskAgain } = await askForOpeningExternalProtocol(url, canRemember);
  if (dontAskAgain && canBeRemembered(allowed)) setExternalProtocolPermission(protocol, allowed);
  return allowed;
}
