import { countWords } from "../../../../../libs/count-words.ts";
import { countHeadings, countLines } from "../analysis/analyze-markdown-file.ts";
import { countMatches, sumOf } from "../analysis/count-matches.ts";
import { scanLinks } from "../source/scan-links.ts";
import { scanPictures } from "../source/scan-pictures.ts";
import { withoutCode } from "../source/without-code.ts";

export type ContentStatistics = ReturnType<typeof analyzeMarkdownContent>;

/** What the first block of a note tells of its text. */
export function analyzeMarkdownContent(body: string) {
  const read = withoutCode(body);
  const { links, images } = extractMarkdownLinks(read);
  return {
    wordCount: countWords(body),
    lineCount: countLines(body),
    headingCount: sumOf(countHeadings(read)),
    codeBlockCount: analyzeCodeBlocks(body),
    linkCount: links,
    imageCount: images,
  };
}

function extractMarkdownLinks(text: string): { readonly links: number; readonly images: number } {
  return { links: [...scanLinks(text, { kind: "link" })].length, images: [...scanPictures(text)].length };
}

/** One that nothing closes counts, too. */
const analyzeCodeBlocks = (text: string): number => Math.ceil(countMatches(text, /```/g) / 2);
