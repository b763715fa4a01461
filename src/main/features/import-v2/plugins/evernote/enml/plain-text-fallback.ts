import { ENTITIES } from "sax";
import {
  createEnMedia,
  createEnmlElement,
  createEnmlRoot,
  createEnmlText,
  type EnMedia,
  type EnmlRoot,
} from "./enml-node.ts";
import { isBlank } from "./is-visible.ts";

const UNREADABLE = "[Malformed ENML content]";
const LINE_BREAK = /<\s*br\s*(?:\/\s*)?>/gi;
const END_OF_BLOCK = /<\/(?:div|p|li|tr|h[1-6]|blockquote|ul|ol|table)>/gi;

/** One that doesn't break off, and so holds no text by mistake. */
const WHOLE_TAG = /<\/?[a-z][^<>]*>/gi;
const MEDIA = /<en-media\s([^<>]*)>/gi;

/** A body of what can be read in broken markup: a paragraph for each line, and behind them what the note shows. */
export function createPlainTextFallbackTree(markup: string): EnmlRoot {
  const lines = holdsNoText(markup) ? [] : extractBestEffortPlainText(markup).split("\n");
  const toParagraph = (line: string) =>
    createEnmlElement("div", [line ? createEnmlText(line) : createEnmlElement("br")]);
  return createEnmlRoot({ children: [...lines.map(toParagraph), ...findMedia(markup)] });
}

/** Such as that of an empty note in which a line break isn't closed. */
const holdsNoText = (markup: string): boolean =>
  isBlank(decodeStandardEntities(markup.replace(WHOLE_TAG, "")));

function findMedia(markup: string): EnMedia[] {
  return [...markup.matchAll(MEDIA)].map(([, attributes = ""]) => {
    const attributeOf = (name: string) =>
      new RegExp(`\\b${name}=["']([^"']*)`, "i").exec(attributes)?.[1] ?? "";
    return createEnMedia({ hash: attributeOf("hash"), type: attributeOf("type") });
  });
}

export function extractBestEffortPlainText(markup: string): string {
  const text = removeTags(markup.replace(LINE_BREAK, "\n").replace(END_OF_BLOCK, "\n"));
  const tidied = decodeStandardEntities(text)
    .replaceAll("\r", "")
    .replace(/[ \t]{2,}/g, " ")
    .replace(/[ \t]\n/g, "\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
  return tidied || UNREADABLE;
}

// Behind the last tag, a pattern would search the whole rest for the end of each "<".
function removeTags(markup: string): string {
  const end = markup.lastIndexOf(">") + 1;
  return markup.slice(0, end).replace(/<[^>]*>/g, " ") + markup.slice(end);
}

function decodeStandardEntities(text: string): string {
  return text.replace(
    /&(?:#x([\da-f]{1,6})|#(\d{1,7})|([a-z][a-z\d]*));/gi,
    (reference, hex, decimal, name) => {
      if (name !== undefined) return Object.hasOwn(ENTITIES, name) ? ENTITIES[name]! : reference;
      const codePoint = hex ? Number.parseInt(hex, 16) : Number(decimal);
      return codePoint > 0 && codePoint <= 0x10ffff ? String.fromCodePoint(codePoint) : reference;
    },
  );
}
