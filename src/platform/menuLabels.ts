/**
 * Escapes a label built from data. In a native menu a single "&" marks the access key and is not displayed.
 */
export function toLiteralMenuLabel(text: string): string {
  return text.replaceAll("&", "&&");
}
