/*
 * Cleans the texts of a mail's tree and gives back a copy, with the counts of what was changed in
 * the metadata. Each text goes through a fixed series of steps, which the options turn on or off
 * one by one. One set of counts is passed along through all texts of a run, then added to the
 * totals and, if anything was counted, told in a warning.
 */
import type { EmailMetadata } from "../email-metadata.ts";
import { addWarning, type SyncEmailParserPlugin } from "../email-parser-plugin.ts";
import { mapTexts } from "../tree/map-texts.ts";
import {
  DASH_REPLACEMENTS,
  DOUBLE_ENCODED_REPLACEMENTS,
  replaceAllOf,
  SMART_QUOTE_REPLACEMENTS,
} from "./text-replacements.ts";

export interface CleanTextEncodingOptions {
  readonly removeDoubleEncodedUtf8?: boolean;
  readonly removeSoftHyphens?: boolean;
  readonly removeZeroWidthSpaces?: boolean;
  readonly normalizeQuotes?: boolean;
  readonly normalizeDashes?: boolean;
  readonly removeControlCharacters?: boolean;
  readonly preserveNonBreakingSpaces?: boolean;
  readonly collapseExcessiveSpaces?: boolean;
}

type Counts = NonNullable<EmailMetadata["textEncodingCleaning"]>;

const SOFT_HYPHENS = /\u00AD/g;
/** Joiners belong to the spelling of Persian and Indian words, and make one emoji of several. */
const JOINED = String.raw`[[\p{L}\p{M}\p{Extended_Pictographic}\p{Emoji_Modifier}\uFE0F]--\p{Script=Latin}]`;
/**
 * Zero width spaces and byte order marks go wherever they are. A joiner or non-joiner stays only
 * if both its neighbours are of the kind above: between two emoji it is kept, between "a" and "b"
 * it goes. The v flag is needed for the subtraction of Latin letters.
 */
const ZERO_WIDTH = new RegExp(
  String.raw`[\u200B\uFEFF]|(?<!${JOINED})[\u200C\u200D]|[\u200C\u200D](?!${JOINED})`,
  "gv",
);
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are to be removed.
const CONTROL_CHARACTERS = /[\u0000-\u0008\u000B\u000C\u000E-\u001F\u0080-\u009F]/g;
/**
 * Three spaces stay, four become one. Non-breaking ones count as well, so that such runs shrink
 * even where single ones are preserved.
 */
const EXCESSIVE_SPACES = /[ \u00A0]{4,}/g;
/**
 * Leaves out control characters other than tab and line breaks, so that a text with one of them
 * isn't passed over.
 */
const ONLY_ASCII = /^[\t\n\r\x20-\x7E]*$/;

/** Repairs text that was decoded twice on its way, and takes out what can't be seen. */
export function cleanTextEncoding(options: CleanTextEncodingOptions = {}): SyncEmailParserPlugin {
  // An option given as undefined replaces its default, and so turns its step off.
  const settings = {
    removeDoubleEncodedUtf8: true,
    removeSoftHyphens: true,
    removeZeroWidthSpaces: true,
    normalizeQuotes: true,
    normalizeDashes: false,
    removeControlCharacters: true,
    preserveNonBreakingSpaces: true,
    collapseExcessiveSpaces: true,
    ...options,
  };
  const clean = (original: string, isPreformatted: boolean, counts: Counts): string => {
    let text = original;
    // The difference in length is the number of characters, as each one removed is a single UTF-16
    // unit.
    const remove = (characters: RegExp): number => {
      const { length } = text;
      text = text.replace(characters, "");
      return length - text.length;
    };
    if (!ONLY_ASCII.test(text)) {
      if (settings.removeSoftHyphens) counts.softHyphensRemoved += remove(SOFT_HYPHENS);
      if (settings.removeZeroWidthSpaces) counts.zeroWidthCharsRemoved += remove(ZERO_WIDTH);
      // Has to come before the control characters go: UTF-8 read as Latin-1 holds some from U+0080
      // to U+009F, without which a sequence can't be recognized. Quotes and dashes that it brings
      // back still pass through the steps below.
      if (settings.removeDoubleEncodedUtf8) text = replaceAllOf(text, DOUBLE_ENCODED_REPLACEMENTS);
      if (settings.normalizeQuotes) text = replaceAllOf(text, SMART_QUOTE_REPLACEMENTS);
      if (settings.normalizeDashes) text = replaceAllOf(text, DASH_REPLACEMENTS);
      if (settings.removeControlCharacters) remove(CONTROL_CHARACTERS);
      if (!settings.preserveNonBreakingSpaces) text = text.replaceAll("\u00A0", " ");
    }
    // Stands outside the check above, since plain ASCII can have long runs too. In preformatted
    // text they are part of the layout.
    if (settings.collapseExcessiveSpaces && !isPreformatted) text = text.replace(EXCESSIVE_SPACES, " ");
    // Counts by length: six spaces made one add 5, while an exchange of one character for another
    // adds nothing.
    counts.charactersFixed += Math.abs(original.length - text.length);
    return text;
  };
  return {
    name: "cleanTextEncoding",
    priority: 65,
    transform(tree, context) {
      const counts: Counts = { charactersFixed: 0, softHyphensRemoved: 0, zeroWidthCharsRemoved: 0 };
      const copy = mapTexts(tree, (text, isPreformatted) => clean(text, isPreformatted, counts));
      const { charactersFixed, softHyphensRemoved, zeroWidthCharsRemoved } = counts;
      // Adds to what an earlier run over the same metadata has counted. The warning below tells of
      // this run alone.
      const before = context.metadata.textEncodingCleaning;
      context.metadata.textEncodingCleaning = {
        charactersFixed: charactersFixed + (before?.charactersFixed ?? 0),
        softHyphensRemoved: softHyphensRemoved + (before?.softHyphensRemoved ?? 0),
        zeroWidthCharsRemoved: zeroWidthCharsRemoved + (before?.zeroWidthCharsRemoved ?? 0),
      };
      const sum = charactersFixed + softHyphensRemoved + zeroWidthCharsRemoved;
      if (sum > 0) {
        addWarning(
          context,
          `Text encoding cleanup: ${sum} characters fixed (${softHyphensRemoved} soft hyphens, ${zeroWidthCharsRemoved} zero-width chars, ${charactersFixed} encoding artifacts)`,
        );
      }
      return copy;
    },
  };
}
