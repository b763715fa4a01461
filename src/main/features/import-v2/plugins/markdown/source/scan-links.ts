export interface ScannedLink {
  readonly label: string;
  readonly target: string;
  /** Of the first character, in the text. */
  readonly position: number;
}

interface ScanOptions {
  readonly kind: "link" | "image";
  /** Whether a label may hold opening brackets. */
  readonly allowsBrackets?: boolean;
}

/**
 * Finds `[label](target)` or `![label](target)`. Expressions for it take quadratic time on long lines, such as those of
 * embedded pictures.
 */
export function* scanLinks(text: string, options: ScanOptions): Generator<ScannedLink> {
  let from = 0;
  let end = -1;
  for (let middle = text.indexOf("]("); middle >= 0; middle = text.indexOf("](", from)) {
    if (end < middle + 2) end = text.indexOf(")", middle + 2);
    if (end < 0) return;
    const before = text.slice(from, middle);
    const start = end === middle + 2 ? -1 : findLabel(before, options);
    if (start >= 0) {
      const position = from + start - (options.kind === "image" ? 2 : 1);
      yield { label: before.slice(start), target: text.slice(middle + 2, end), position };
    }
    from = start >= 0 ? end + 1 : middle + 1;
  }
}

/** Where the label begins with which a text ends; -1 when there is none. */
function findLabel(text: string, { kind, allowsBrackets = false }: ScanOptions): number {
  const isLabel = (bracket: number) =>
    (text[bracket - 1] === "!") === (kind === "image") && (kind === "image" || bracket + 1 < text.length);
  const last = text.lastIndexOf("[");
  if (!allowsBrackets) return last > text.lastIndexOf("]") && isLabel(last) ? last + 1 : -1;
  for (let bracket = text.indexOf("[", text.lastIndexOf("]") + 1); bracket >= 0; ) {
    if (isLabel(bracket)) return bracket + 1;
    bracket = text.indexOf("[", bracket + 1);
  }
  return -1;
}
