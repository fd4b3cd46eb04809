import { t } from "../i18n/translate.shared.ts";
import { PRODUCTION_ROOT } from "../palvixProtocol/serviceHostNames.shared.ts";

const SUPPORT_ADDRESS = `support@${PRODUCTION_ROOT}`;

/**
 * Returns a mailto: URL for support. The body has three headings with blank lines for the user to fill in.
 */
export function buildReportAiContentUrl(): string {
  const subject = t("reportAiContentEmail.subject");
  const headings = (["content", "location", "reason"] as const).map((key) =>
    t(`reportAiContentEmail.${key}`),
  );
  const body = headings.map((heading) => `${heading}\n`).join("\n\n");
  return `mailto:${SUPPORT_ADDRESS}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`;
}
