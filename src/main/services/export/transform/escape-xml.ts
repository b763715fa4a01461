const ENTITIES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };
/** XML has no way to write them. */
const FORBIDDEN = /[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu;
const UNSAFE_SCHEME = /^(?:javascript|vbscript|data):/i;

export function escapeXmlText(text: string): string {
  return text.replace(FORBIDDEN, "").replace(/[&<>]/g, (sign) => ENTITIES[sign]!);
}

/** In running text, a line end by itself is only a blank. */
export function breakXmlLines(markup: string): string {
  return markup.replaceAll("\n", "<br/>");
}

export function escapeAttribute(value: string): string {
  return value.replace(FORBIDDEN, "").replace(/[&<>"]/g, (sign) => ENTITIES[sign]!);
}

/** For the target of a link. One that would run a program leads nowhere. */
export function escapeHref(target: string): string {
  // Browsers overlook control characters and blanks in front of a scheme.
  const isUnsafe = UNSAFE_SCHEME.test(target.replace(/[\p{Cc}\s]/gu, ""));
  return isUnsafe ? "#" : escapeAttribute(target);
}
