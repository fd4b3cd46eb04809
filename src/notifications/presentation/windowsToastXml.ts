/*
 * Builds the XML of a Windows toast from plain content. `element` is the one place where tags are
 * assembled: `buildVisual` makes the texts and icon, `buildActions` the reply field and buttons,
 * and `buildWindowsToastXml` wraps both. Optional parts are passed as undefined or false and
 * vanish from the output.
 */
import { t } from "../../i18n/translate.shared.ts";
import { escapeMarkup } from "../../lang/markup.shared.ts";

const MAX_TOAST_ACTIONS = 5;
/**
 * Shared with `resolveToastActivation`, which reads the launch argument of a clicked button under
 * this key.
 */
export const BUTTON_LAUNCH_KEY = "launch";

export interface WindowsToastContent {
  /** The toast's tag. Pass it to `Notification` as `id` too. */
  readonly notificationId: string;
  readonly launch?: string;
  readonly title: string;
  readonly body: string;
  readonly attribution?: string;
  readonly iconPath?: string;
  /**
   * Also adds a close button, which takes one of the places for actions.
   */
  readonly requireInteraction?: boolean;
  readonly silent?: boolean;
  readonly canReply?: boolean;
  readonly actions?: readonly { readonly type: "button"; readonly text: string }[];
  readonly labels: ReturnType<typeof getToastLabels>;
}

type Fields = Readonly<Record<string, string | undefined>>;

export function getToastLabels() {
  return {
    close: t("notifications.toastClose"),
    reply: t("notifications.toastReply"),
    replyPlaceholder: t("notifications.toastReplyPlaceholder"),
  };
}

/**
 * Drops only undefined values; an empty string still yields a field.
 */
function formatFields(fields: Fields, format: (name: string, value: string) => string): string[] {
  return Object.entries(fields).flatMap(([name, value]) => (value === undefined ? [] : format(name, value)));
}

/**
 * Escapes attribute values but not children, which must already be XML or escaped text.
 */
function element(name: string, attributes: Fields, ...children: (string | false | undefined)[]): string {
  const tag = [name, ...formatFields(attributes, (key, value) => `${key}="${escapeMarkup(value)}"`)].join(
    " ",
  );
  const content = children.filter(Boolean).join("");
  return content ? `<${tag}>${content}</${name}>` : `<${tag}/>`;
}

function buildVisual({ title, body, attribution, iconPath }: WindowsToastContent): string {
  // An empty title or body gives no blank line, and if both are empty a space keeps one text with
  // content.
  const lines = title && body ? [title, body] : [title || body || " "];
  const binding = element(
    "binding",
    { template: "ToastGeneric" },
    ...lines.map((line) => element("text", {}, escapeMarkup(line))),
    attribution && element("text", { placement: "attribution" }, escapeMarkup(attribution)),
    iconPath &&
      element("image", { id: "1", placement: "appLogoOverride", "hint-crop": "circle", src: iconPath }),
  );
  return element("visual", {}, binding);
}

function buildActions(content: WindowsToastContent): string | undefined {
  const { notificationId, launch, requireInteraction, canReply, labels, actions = [] } = content;
  const button = (purpose: Fields, attributes: Fields) => {
    const pairs = { ...purpose, [BUTTON_LAUNCH_KEY]: launch, tag: notificationId };
    // Values are joined unencoded and later parsed as a query string, so they must not contain "&"
    // or "+". Launch arguments in base64url and UUID tags meet this. `element` then escapes the
    // separators for XML.
    const args = formatFields(pairs, (name, value) => `${name}=${value}`).join("&");
    return element("action", { activationType: "foreground", arguments: args, ...attributes });
  };
  // Five places without extras, three with both close and reply. Surplus actions are cut from the
  // end, so the remaining indexes still match the caller's list.
  const room = MAX_TOAST_ACTIONS - (requireInteraction ? 1 : 0) - (canReply ? 1 : 0);
  const children = [
    canReply && element("input", { id: "reply", type: "text", placeHolderContent: labels.replyPlaceholder }),
    requireInteraction &&
      element("action", { activationType: "system", arguments: "dismiss", content: labels.close }),
    ...actions
      .slice(0, room)
      .map(({ text }, index) => button({ type: "action", action: String(index) }, { content: text })),
    canReply && button({ type: "reply" }, { content: labels.reply, "hint-inputId": "reply" }),
  ];
  // Without any child there is no `actions` element at all, rather than an empty one.
  return children.some(Boolean) ? element("actions", {}, ...children) : undefined;
}

/** Builds the `toastXml` of a `Notification`. Electron's own XML cannot carry a launch argument. */
export function buildWindowsToastXml(content: WindowsToastContent): string {
  return element(
    "toast",
    { launch: content.launch, scenario: content.requireInteraction ? "reminder" : undefined },
    buildVisual(content),
    buildActions(content),
    content.silent && element("audio", { silent: "true" }),
  );
}
