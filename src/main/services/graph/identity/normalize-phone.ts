const INTERNATIONAL = /^\+[1-9]\d{6,14}$/;

/**
 * "+" and the code of the country first. Nothing when the number doesn't name its country: people of different
 * countries can have the same.
 */
export function normalizePhone(text: string): string | undefined {
  if (INTERNATIONAL.test(text)) return text;
  const number = text
    .normalize("NFKC")
    .replace(/^\s*tel:/i, "")
    .replace("(0)", "")
    .replaceAll(/[\s()./-]/g, "")
    .replace(/^00/, "+");
  return INTERNATIONAL.test(number) ? number : undefined;
}
