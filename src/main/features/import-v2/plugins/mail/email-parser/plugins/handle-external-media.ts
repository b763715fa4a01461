/*
 * Strips font and stylesheet links from a mail and sorts its images into catalogued, tracking and
 * sourceless ones. The work is done on a copy of the tree: links go first, then one walk over the
 * images reads each, decides its fate and marks those that stay. The catalogue and the counts end
 * up in the shared metadata, and a warning sums up the run if any image was catalogued or removed
 * as tracking.
 */
import type { Element, Properties, Root } from "hast";
import type { ExtractedImage } from "../email-metadata.ts";
import { addWarning, type SyncEmailParserPlugin } from "../email-parser-plugin.ts";
import { copyTree } from "../tree/copy-tree.ts";
import { removeElements } from "../tree/remove-elements.ts";
import { visitElements } from "../tree/visit-elements.ts";
import { isTrackingImage } from "./is-tracking-image.ts";

export interface HandleExternalMediaOptions {
  /**
   * With "remove" the images leave the tree but are still listed in the metadata. "keep" and
   * "download" set the protective attributes, while "catalog" adds only a marker.
   */
  readonly imageStrategy?: "catalog" | "remove" | "keep" | "download";
  /** Only marks the images. The plugin itself never fetches anything. */
  readonly downloadImages?: boolean;
  readonly addLazyLoading?: boolean;
  readonly addReferrerPolicy?: boolean;
  readonly ensureAltText?: boolean;
  readonly removeTrackingPixels?: boolean;
  readonly removeExternalFonts?: boolean;
  readonly removeExternalCss?: boolean;
  /** The greatest width and height of a tracking pixel. */
  readonly trackingPixelThreshold?: number;
  readonly genericAltText?: string;
}

type Settings = Required<HandleExternalMediaOptions>;

export function handleExternalMedia(options: HandleExternalMediaOptions = {}): SyncEmailParserPlugin {
  const settings: Settings = {
    imageStrategy: "catalog",
    downloadImages: false,
    addLazyLoading: true,
    addReferrerPolicy: true,
    ensureAltText: true,
    removeTrackingPixels: true,
    removeExternalFonts: true,
    removeExternalCss: true,
    trackingPixelThreshold: 1,
    genericAltText: "Image",
    ...options,
  };
  return {
    name: "handleExternalMedia",
    priority: 70,
    transform(tree, context) {
      // The steps below change the tree in place, so they get a copy and the caller's tree stays
      // as it was.
      const copy = copyTree(tree);
      removeElements(copy, (element) => isExternalStyle(element, settings));
      const { images, trackingPixelsRemoved } = processImages(copy, settings);
      const { metadata } = context;
      // The list grows with each run, whereas the statistics below are replaced and describe this
      // run alone.
      metadata.extractedImages = [...(metadata.extractedImages ?? []), ...images];
      // Stays 0 while removeTrackingPixels is on, since removed pixels never reach the list.
      const trackingPixels = images.filter(({ isTracking }) => isTracking).length;
      metadata.imageStatistics = { totalImages: images.length, trackingPixels, trackingPixelsRemoved };
      if (images.length + trackingPixelsRemoved > 0) {
        addWarning(
          context,
          `Processed ${images.length} images (${trackingPixelsRemoved} tracking pixels removed) using strategy: ${settings.imageStrategy}`,
        );
      }
      return copy;
    },
  };
}

function isExternalStyle({ tagName, properties }: Element, settings: Settings): boolean {
  if (tagName !== "link") return false;
  // A rel of several words may be a list, so it is joined to one text before the search:
  // ["alternate", "stylesheet"] becomes "alternate stylesheet".
  const rel = Array.isArray(properties.rel) ? properties.rel.join(" ") : String(properties.rel ?? "");
  return (
    (settings.removeExternalFonts && rel.includes("font")) ||
    (settings.removeExternalCss && rel.includes("stylesheet"))
  );
}

function processImages(tree: Root, settings: Settings) {
  const images: ExtractedImage[] = [];
  // Collected during the walk and removed after it, so that the tree doesn't lose nodes while it
  // is being visited.
  const unwanted = new Set<Element>();
  let trackingPixelsRemoved = 0;
  visitElements(tree, (element) => {
    if (element.tagName !== "img") return;
    // The position is the number of images catalogued so far. Skipped images leave no gap: if the
    // second of three is a removed pixel, the third gets position 1.
    const image = readImage(element.properties, images.length, settings);
    if (!image) {
      unwanted.add(element);
    } else if (image.isTracking && settings.removeTrackingPixels) {
      unwanted.add(element);
      trackingPixelsRemoved += 1;
    } else {
      images.push(image);
      // The image is already in the list at this point, so this strategy affects only the tree.
      if (settings.imageStrategy === "remove") unwanted.add(element);
      else markImage(element.properties, settings);
    }
  });
  if (unwanted.size > 0) removeElements(tree, (element) => unwanted.has(element));
  return { images, trackingPixelsRemoved };
}

/** Nothing for an image without a source. */
function readImage(
  properties: Properties,
  position: number,
  { trackingPixelThreshold }: Settings,
): ExtractedImage | undefined {
  const { src, title } = properties;
  if (typeof src !== "string" || src === "") return undefined;
  // A missing alt text is read as empty, which lets the tracking check judge the image by words in
  // its address. The image is read before it is marked, so the catalogue holds this value and not
  // the generic text set later.
  const alt = typeof properties.alt === "string" ? properties.alt : "";
  const width = readPixels(properties.width);
  const height = readPixels(properties.height);
  return {
    src,
    alt,
    ...(width !== undefined && { width }),
    ...(height !== undefined && { height }),
    isTracking: isTrackingImage({ url: src, alt, width, height }, trackingPixelThreshold),
    ...(typeof title === "string" && { title }),
    position,
  };
}

/**
 * Takes the leading whole number: "40px" gives 40. "auto" and a missing size give NaN and thus
 * undefined, so the size test for tracking pixels, which needs both sides, does not apply.
 */
function readPixels(size: Properties[string]): number | undefined {
  const pixels = typeof size === "number" ? size : Number.parseInt(String(size), 10);
  return Number.isNaN(pixels) ? undefined : pixels;
}

/**
 * Changes the properties of the copied element directly. "remove" never arrives here, and
 * "catalog" leaves after its marker.
 */
function markImage(properties: Properties, settings: Settings): void {
  const { imageStrategy } = settings;
  if (imageStrategy === "catalog") properties.dataCataloged = "true";
  if (imageStrategy !== "keep" && imageStrategy !== "download") return;
  if (settings.addLazyLoading) properties.loading = "lazy";
  if (settings.addReferrerPolicy) properties.referrerPolicy = "no-referrer";
  // An empty alt text is replaced just like a missing one, while any other text is kept.
  if (settings.ensureAltText && !properties.alt) properties.alt = settings.genericAltText;
  // Needs both the strategy and the option; either one alone sets no marker.
  if (imageStrategy === "download" && settings.downloadImages) properties.dataDownloadPending = "true";
}
