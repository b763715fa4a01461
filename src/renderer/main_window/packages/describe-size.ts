/*
 * Puts the size of a text into words for people: its length in rounded words and pages, and
 * whether models can read it at once. The fit is judged by the context windows of the given
 * models, or by a fixed table if none of them is known.
 */
import type { CatalogModel } from "../../../../shared/models/catalog-model.ts";
import { listNames } from "../formats/list-names.ts";
import { countOf, formatCount } from "../formats/numbers.ts";

const WORDS_PER_PAGE = 400;
/** The rest of what a model takes at once is for the question and the answer. */
const SHARE_FOR_TEXT = 0.8;

/** "About 12,000 words, or 30 pages". */
export function describeSize(words: number): string {
  // Pages come from the exact words: 12,345 / 400 gives 31, while the rounded 12,000 would give
  // 30.
  const pages = Math.round(words / WORDS_PER_PAGE);
  const rounded = roundTo2Digits(words);
  return `About ${countOf(rounded, "word")}${pages > 1 ? `, or ${countOf(roundTo2Digits(pages), "page")}` : ""}`;
}

/** Which models can read so much at once. */
export function describeFit(tokens: number, models: readonly CatalogModel[]): string {
  // A model without capabilities can't be judged, so it is neither counted nor named.
  const known = models.filter(({ capabilities }) => capabilities);
  const tooSmall = known.filter(({ capabilities }) => capabilities!.contextWindow * SHARE_FOR_TEXT < tokens);
  if (known.length === 0) return describeUsualFit(tokens);
  if (tooSmall.length === 0) return "Fits each of your models.";
  if (tooSmall.length === known.length)
    return "Too long for each of your models. They can read it part by part.";
  // Models may share a display name, which is then said once, though the counts still include each
  // of them.
  const names = [...new Set(tooSmall.map(({ displayName }) => displayName))];
  return `Fits ${formatCount(known.length - tooSmall.length)} of your ${countOf(known.length, "model")}. Too long for ${listNames(names)}.`;
}

/**
 * Must stay in ascending order, as the first limit that isn't exceeded wins.
 */
const USUAL_FITS: readonly (readonly [tokens: number, fit: string])[] = [
  [6_000, "Fits every model, also small ones on this computer."],
  [100_000, "Fits the models of all large services."],
  [800_000, "Fits only models that read very long texts at once."],
];

const describeUsualFit = (tokens: number): string =>
  USUAL_FITS.find(([most]) => tokens <= most)?.[1] ??
  "Too long for any model to read at once. It can be read part by part.";

function roundTo2Digits(count: number): number {
  // 12,345 becomes "1.2e+4" and then 12,000. The minimum of 1 keeps zero from being shown.
  return Number(Math.max(1, count).toPrecision(2));
}
