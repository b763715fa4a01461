export interface FormattedText {
  /** What the reader sees. */
  readonly text: string;
  readonly entities: readonly FormattedRange[];
}

export interface FormattedRange {
  readonly type: EntityType;
  /** What the range covers. */
  readonly text: string;
  readonly url?: string;
  readonly language?: string;
}

type EntityType =
  "bold" | "italic" | "underline" | "strikethrough" | "spoiler" | "text_link" | "code" | "pre" | "blockquote";

interface OpenEntity {
  readonly type: EntityType;
  readonly start: number;
  readonly mark: string;
  readonly language?: string;
}

const RESERVED = "_*[]()~`>#+-=|{}.!";
const MARKS: readonly (readonly [string, EntityType])[] = [
  ["```", "pre"],
  ["__", "underline"],
  ["||", "spoiler"],
  ["`", "code"],
  ["_", "italic"],
  ["*", "bold"],
  ["~", "strikethrough"],
  ["[", "text_link"],
];

/** Reads a text as Telegram does with parse mode "MarkdownV2", and refuses what it refuses. */
export function readMarkdownV2(source: string): FormattedText {
  const open: OpenEntity[] = [];
  const entities: FormattedRange[] = [];
  let text = "";
  let at = 0;

  const close = (extra: { url?: string } = {}) => {
    const { type, start, language } = open.pop() as OpenEntity;
    const covered = text.slice(start);
    if (covered) entities.push({ type, text: covered, ...(language && { language }), ...extra });
  };
  const readAddress = (): string => {
    let url = "";
    for (at += 2; source[at] !== ")"; at++) {
      if (at >= source.length) throw new Error("Can't find end of a URL");
      if (source[at] === "\\") at++;
      url += source[at];
    }
    at++;
    return url;
  };
  const isQuoteOpen = () => open.some(({ type }) => type === "blockquote");

  while (at < source.length) {
    const char = source[at] as string;
    const last = open.at(-1);
    const isVerbatim = last?.type === "code" || last?.type === "pre";
    if (char === "\\" && at + 1 < source.length && source.charCodeAt(at + 1) < 127) {
      text += source[at + 1];
      at += 2;
    } else if (last?.type === "text_link" && char === "]") {
      if (source[at + 1] === "(") {
        close({ url: readAddress() });
      } else {
        close();
        at++;
      }
    } else if (last && last.type !== "text_link" && last.mark && source.startsWith(last.mark, at)) {
      at += last.mark.length;
      close();
    } else if (char === "\n" && isQuoteOpen() && !isVerbatim) {
      text += char;
      at++;
      if (source[at] === ">") at++;
      else if (last?.type === "blockquote") close();
      else throw new Error(`Can't find end of ${last?.type} entity at byte offset ${at}`);
    } else if (isVerbatim ? char !== "`" : !RESERVED.includes(char)) {
      text += char;
      at++;
    } else if (char === ">" && (at === 0 || source[at - 1] === "\n") && !isQuoteOpen()) {
      open.push({ type: "blockquote", start: text.length, mark: "" });
      at++;
    } else {
      const [mark, type] = MARKS.find(([found]) => source.startsWith(found, at)) ?? [];
      if (!mark || !type || isVerbatim) {
        throw new Error(`Character '${char}' is reserved and must be escaped with the preceding '\\'`);
      }
      at += mark.length;
      let language = "";
      if (type === "pre") {
        language = /^[^\s`]+(?=\n)/.exec(source.slice(at))?.[0] ?? "";
        at += language.length;
        if (source[at] === "\n") at++;
      }
      open.push({ type, start: text.length, mark, language });
    }
  }
  if (open.at(-1)?.type === "blockquote") close();
  const unclosed = open.at(-1);
  if (unclosed) throw new Error(`Can't find end of ${unclosed.type} entity`);
  return { text, entities };
}
