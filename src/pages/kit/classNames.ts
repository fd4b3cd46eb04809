/**
 * Appends the added class names, if there are any, after a space.
 */
export function joinClassNames(own: string, added: string | undefined): string {
  return added ? `${own} ${added}` : own;
}
