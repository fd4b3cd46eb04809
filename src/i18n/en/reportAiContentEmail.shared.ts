export const reportAiContentEmail = {
  subject: "Report inappropriate AI content",
  content: "What did Zorbel AI say or show?",
  location: "Where did you see it?",
  reason: "Why is it inappropriate?",
} as const;
