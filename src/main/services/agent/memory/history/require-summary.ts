/** A summary without text would lose what it stands for. */
export function requireSummary(text: string): string {
  if (!text.trim()) throw new Error("The model gave no summary");
  return text;
}
