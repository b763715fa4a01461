import { extractXmlText } from "./extract-xml-text.ts";
import { NoTextError } from "./no-text-error.ts";
import { readPackageParts } from "./read-package-parts.ts";

const SLIDE = /^ppt\/slides\/slide.*\.xml$/;

export async function readSlides(bytes: Buffer, fileName: string): Promise<string> {
  const slides = await readPackageParts(bytes, SLIDE);
  if (slides.length === 0) throw new NoTextError(`No slides found in ${fileName}`);
  const texts = slides.map(({ xml }) => extractXmlText(xml)).filter(Boolean);
  if (texts.length === 0) throw new NoTextError(`No extractable text found in ${fileName}`);
  return texts.join("\n");
}
