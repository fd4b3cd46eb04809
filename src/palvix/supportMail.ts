import { t } from "../i18n/translate.shared.ts";
import { PRODUCTION_ROOT } from "../palvixProtocol/serviceHostNames.shared.ts";

export const SUPPORT_EMAIL_URL = `mailto:support@${PRODUCTION_ROOT}`;

/**
 * Returns a mailto: URL for support. The body has three headings with blank lines for the user to fill in.
 */
export function buildReportAiContentUrl(): string {
  const subject = t("reportAiContentEmail.subject");
  const headings = (["content", "location", "reason"] as const).map((key) =>
    t(`reportAiContentEmail.${key}`),
  );
  const body = headings.map((heading) => `${heading}\n`).join("\n\n");
  return `${SUPPORT_EMAIL_URL}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`;
}
