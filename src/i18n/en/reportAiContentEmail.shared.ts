/**
 * Supplies the subject and section labels of an email reporting AI content; the labels hold no
 * placeholders, so the reported details have to be added after each colon.
 */
export const reportAiContentEmail = {
  subject: "Report inappropriate AI content",
  content: "Content being reported:",
  location: "Where it appeared in Zorbel:",
  reason: "Reason for reporting:",
} as const;
