/*
 * Builds the context menu entries for an image and for a link under the pointer. Each function
 * returns an empty list if its target is absent, and otherwise ends its entries with a separator,
 * so that the lists can be joined. The click handlers are wrapped so that a failure is logged and
 * not thrown.
 */
import { ClipboardItem, clipboard, type MenuItemConstructorOptions } from "electron";
import { isProtocolAllowed } from "../../calls/permissions/protocolApproval.ts";
import { t } from "../../i18n/translate.shared.ts";
import { openExternal } from "../../state/settings/externalProtocols.ts";
import { openUrlInNewWorkspaceTab } from "../navigation/newTabRouting.ts";
import { type ContextMenuTarget, withLiveContents, withWarning } from "./contextMenuTarget.ts";

/**
 * The text is fixed when the menu is built, so copying works even if the page has gone by the time
 * of the click.
 */
const copyText = (text: string) =>
  withWarning("Failed to write clipboard text", () => clipboard.writeText(text));

export function createImageMenuTemplate(target: ContextMenuTarget): MenuItemConstructorOptions[] {
  const { rootWindow, page, params } = target;
  const { mediaType, srcURL, hasImageContents, x, y } = params;
  if (mediaType !== "image") return [];
  // Decides most entries. An `http` or `https` image can get all four, a `blob:` image only saving
  // and copying, and a `data:` image only copying.
  const isHttp = /^https?:\/\//i.test(srcURL);

  const items: MenuItemConstructorOptions[] = [];
  if (isHttp) {
    items.push({
      label: t("contextMenu.openImageInNewTab"),
      click: withWarning("Failed to open image in workspace tab", () =>
        openUrlInNewWorkspaceTab(rootWindow, page, srcURL, "contextMenu.openImageInNewTab"),
      ),
    });
  }
  // A `blob:` URL is tied to the page that made it, so the page itself has to download it.
  if (isHttp || srcURL.startsWith("blob:")) {
    items.push({
      label: t("contextMenu.saveImageAs"),
      click: withLiveContents(page, () => page.downloadURL(srcURL)),
    });
  }
  if (hasImageContents) {
    items.push({
      label: t("contextMenu.copyImage"),
      click: withLiveContents(page, () => page.copyImageAt(x, y)),
    });
  }
  if (isHttp) items.push({ label: t("contextMenu.copyImageAddress"), click: copyText(srcURL) });
  // Without this test, an image that offers nothing would leave a lone separator in the menu.
  return items.length > 0 ? [...items, { type: "separator" }] : [];
}

export function createLinkMenuTemplate(target: ContextMenuTarget): MenuItemConstructorOptions[] {
  const { rootWindow, page, params } = target;
  const { linkURL: url, linkText: text } = params;
  if (!url) return [];
  const copyAddress = () => {
    // A link around an image may have no text, and then the URL serves as the title.
    const bookmark = { title: text || url, url };
    return clipboard.write([
      new ClipboardItem({ "text/plain": url, "electron application/bookmark": bookmark }),
    ]);
  };
  return [
    {
      label: t("contextMenu.openLinkInNewTab"),
      click: withWarning("Failed to open link in workspace tab", () =>
        openUrlInNewWorkspaceTab(rootWindow, page, url, "contextMenu.openLinkInNewTab"),
      ),
    },
    { label: t("contextMenu.openLink"), click: openLinkExternally(url) },
    { label: t("contextMenu.copyLinkText"), enabled: text !== "", click: copyText(text) },
    {
      label: t("contextMenu.copyLinkAddress"),
      click: withWarning("Failed to write clipboard link", copyAddress),
    },
    { type: "separator" },
  ];
}

function openLinkExternally(url: string): () => Promise<void> {
  // Handles its own failure and so never rejects. The outer wrapper therefore logs only a failed
  // protocol check, and a protocol that is not allowed ends without a warning.
  const open = withWarning("Failed to open link externally", () => openExternal(url));
  return withWarning("Failed to validate link protocol", async () => {
    if (await isProtocolAllowed(url)) await open();
  });
}
