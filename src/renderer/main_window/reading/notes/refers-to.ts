/** A search takes small letters for capitals, and a tag for the beginning of a longer one. */
export function refersTo(content: string, name: string): boolean {
  if (content.includes(`[[${name}]]`) || content.startsWith(`${name}::`)) return true;
  const tag = `#${name}`;
  for (let at = content.indexOf(tag); at >= 0; at = content.indexOf(tag, at + 1)) {
    if (!/[\w/-]/.test(content[at + tag.length] ?? "")) return true;
  }
  return false;
}
