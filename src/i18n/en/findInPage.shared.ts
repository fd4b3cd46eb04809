/**
 * Supplies the labels of the find bar; `result` needs both `active` and `total`, so 2 and 7 read
 * "2 of 7", and zero matches have their own text.
 */
export const findInPage = {
  placeholder: "Find in page",
  previous: "Previous match",
  next: "Next match",
  close: "Close",
  result: "{{active}} of {{total}}",
  noResults: "No results",
} as const;
