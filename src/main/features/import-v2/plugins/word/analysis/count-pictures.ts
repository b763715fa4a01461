import { readXmlElements } from "../xml/read-xml-elements.ts";
import { contentOfWrapper } from "../xml/unwrap.ts";
import { elementsOf, type XmlElement } from "../xml/xml-element.ts";
import type { AnalyzerParts } from "./analyzer-parts.ts";

const PLACES_OF_PICTURES = ["AlternateContent", "drawing", "object", "pict"];

/** Goes by files: without pictures that lie elsewhere, and each once, however often and in how many forms it is shown. */
export function countPictures({ "document.xml": xml, package: { media, relationships } }: AnalyzerParts) {
  const places = media.length === 0 ? [] : readXmlElements(xml, PLACES_OF_PICTURES);
  const pictures = places.flatMap((place) => [...findPictures(place)]);
  const paths = new Set(media.map(({ path }) => path));
  const targets = new Map(relationships.document.map(({ id, normalizedTarget }) => [id, normalizedTarget]));
  const countFiles = (shown: readonly XmlElement[]) => {
    const files = shown.map(({ attributes: { embed, id = "" } }) => targets.get(embed ?? id));
    return new Set(files.filter((path) => path !== undefined && paths.has(path))).size;
  };
  const pictureCount = countFiles(pictures.filter(({ name }) => name === "blip"));
  return { pictureCount, olderPictureCount: countFiles(pictures) - pictureCount };
}

function* findPictures(element: XmlElement): Generator<XmlElement> {
  // It only shows an icon.
  if (element.name === "object") return;
  if (element.name === "blip" || element.name === "imagedata") yield element;
  for (const child of elementsOf(contentOfWrapper(element) ?? element)) yield* findPictures(child);
}
