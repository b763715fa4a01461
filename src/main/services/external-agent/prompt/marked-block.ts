export interface BlockMarkers {
  readonly begin: string;
  readonly end: string;
}

/** Says to whoever reads the prompt what the block is. */
const HEADER_LINE = /^\[[^\]]*\]$/;

export function renderMarkedBlock({ begin, end }: BlockMarkers, header: string, body: string): string {
  return `${begin}\n[${header}]\n\n${body}${end}`;
}

/**
 * The body of the block in a text that has one.
 * @uncalled For programs that give their prompt back.
 */
export function extractMarkedBlock(text: string, { begin, end }: BlockMarkers): string | undefined {
  const beginsAt = text.indexOf(begin);
  const endsAt = text.lastIndexOf(end);
  if (beginsAt < 0 || endsAt < beginsAt + begin.length) return undefined;
  const lines = text
    .slice(beginsAt + begin.length, endsAt)
    .replace(/^\n+/, "")
    .split("\n");
  const firstOther = lines.findIndex((line) => !HEADER_LINE.test(line));
  const body = firstOther < 0 ? [] : lines.slice(firstOther);
  return (body[0]?.trim() === "" ? body.slice(1) : body).join("\n");
}
