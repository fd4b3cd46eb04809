/** For a label that is made from data: in a native menu, a single "&" marks the access key instead of being seen. */
export function toLiteralMenuLabel(text: string): string {
  return text.replaceAll("&", "&&");
}
