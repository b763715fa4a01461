import { hasTooMuchMarkup } from "../../../../../../shared/markdown/has-too-much-markup.ts";
import { linksIn } from "../markdown/links-in.ts";

const MAY_SHOW_PICTURE = /!\[|<img\s/i;

/** Where the pictures in a markdown text lie, as the text says. */
export function pictureLinksIn(markdown: string): string[] {
  // To parse a text takes long, and most show no picture.
  if (!MAY_SHOW_PICTURE.test(markdown) || hasTooMuchMarkup(markdown)) return [];
  return linksIn(markdown).flatMap(({ url, isPicture }) => (isPicture ? url : []));
}
