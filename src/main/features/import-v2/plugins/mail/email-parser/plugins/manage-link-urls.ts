/*
 * Lists the links of a mail and then rewrites them as the strategy demands. Reading comes first
 * and uses the incoming tree, so the catalogue shows the original addresses even if the links are
 * later removed or emptied. Counts and a warning are written from that list, and the changes are
 * then made on a copy.
 */
import type { Properties, Root } from "hast";
import type { ExtractedLink } from "../email-metadata.ts";
import { addWarning, type SyncEmailParserPlugin } from "../email-parser-plugin.ts";
import { copyTree } from "../tree/copy-tree.ts";
import { removeTags } from "../tree/remove-elements.ts";
import { TextContents } from "../tree/text-contents.ts";
import { unwrapElements } from "../tree/unwrap-elements.ts";
import { visitElements } from "../tree/visit-elements.ts";
import { DEFAULT_TRACKING_DOMAINS, isTrackingLink, isUnsubscribeLink } from "./link-detection.ts";

export interface ManageLinkUrlsOptions {
  /** "catalog" leaves the links as they are, "keep" makes them safer. */
  readonly strategy?: "catalog" | "remove" | "neutralize" | "keep";
  /**
   * When off, only the list is left out; the statistics and the warning are still written.
   */
  readonly catalogToMetadata?: boolean;
  /**
   * Matters only for "remove": true keeps what is inside the link, false drops it together with
   * the link.
   */
  readonly preserveLinkText?: boolean;
  readonly addReferrerPolicy?: boolean;
  readonly addRelAttributes?: boolean;
  readonly detectUnsubscribeLinks?: boolean;
  readonly detectTrackingLinks?: boolean;
  readonly trackingDomains?: readonly string[];
  readonly maxContextLength?: number;
}

type Settings = Required<ManageLinkUrlsOptions>;
/** Some are lists of words, and may as well be one text. */
type Attributes = Record<string, Properties[string]>;

/**
 * Matches the first half of a surrogate pair whose second half was cut off. A complete pair ends
 * in the other half and is left alone.
 */
const HALF_CHARACTER_AT_END = /[\uD800-\uDBFF]$/;

export function manageLinkUrls(options: ManageLinkUrlsOptions = {}): SyncEmailParserPlugin {
  const settings: Settings = {
    strategy: "catalog",
    catalogToMetadata: true,
    preserveLinkText: true,
    addReferrerPolicy: true,
    addRelAttributes: true,
    detectUnsubscribeLinks: true,
    detectTrackingLinks: true,
    trackingDomains: DEFAULT_TRACKING_DOMAINS,
    maxContextLength: 100,
    ...options,
  };
  return {
    name: "manageLinkUrls",
    priority: 80,
    transform(tree, context) {
      // Has to run before changeLinks, which replaces or removes the addresses read here.
      const links = readLinks(tree, settings);
      const { metadata } = context;
      if (settings.catalogToMetadata) {
        metadata.extractedLinks = [...(metadata.extractedLinks ?? []), ...links];
      }
      // With a detection switched off, its flag is false on every link and the count is 0.
      const trackingLinks = links.filter(({ isTracking }) => isTracking).length;
      const unsubscribeLinks = links.filter(({ isUnsubscribe }) => isUnsubscribe).length;
      metadata.linkStatistics = { totalLinks: links.length, trackingLinks, unsubscribeLinks };
      if (links.length > 0) {
        addWarning(
          context,
          `Processed ${links.length} links (${trackingLinks} tracking, ${unsubscribeLinks} unsubscribe) using strategy: ${settings.strategy}`,
        );
      }
      return changeLinks(tree, settings);
    },
  };
}

/**
 * An anchor without an href is passed over and takes no position, whereas an empty href still
 * counts as a link. The context is the text of the direct parent, so it includes the link's own
 * text.
 */
function readLinks(tree: Root, settings: Settings): ExtractedLink[] {
  const texts = new TextContents(tree);
  const links: ExtractedLink[] = [];
  visitElements(tree, (element, parent) => {
    const { href, title } = element.properties;
    if (element.tagName !== "a" || typeof href !== "string") return;
    const text = texts.getTextContent(element);
    links.push({
      url: href,
      text,
      context: shorten(texts.getTextContent(parent), settings.maxContextLength),
      isUnsubscribe: settings.detectUnsubscribeLinks && isUnsubscribeLink(href, text),
      isTracking: settings.detectTrackingLinks && isTrackingLink(href, settings.trackingDomains),
      position: links.length,
      ...(typeof title === "string" && { title }),
    });
  });
  return links;
}

/**
 * The limit counts code units and leaves out the three dots, so a shortened text can be up to
 * three longer than maxLength.
 */
function shorten(text: string, maxLength: number): string {
  return text.length > maxLength ? `${text.slice(0, maxLength).replace(HALF_CHARACTER_AT_END, "")}...` : text;
}

function changeLinks(tree: Root, settings: Settings): Root {
  const { strategy, preserveLinkText } = settings;
  // "catalog" returns the very tree it was given, without copying it.
  if (strategy !== "remove" && strategy !== "neutralize" && strategy !== "keep") return tree;
  const copy = copyTree(tree);
  if (strategy === "remove") {
    // Applies to each anchor, also to those without an address that the catalogue skipped.
    if (preserveLinkText) unwrapElements(copy, ({ tagName }) => tagName === "a");
    else removeTags(copy, new Set(["a"]));
    return copy;
  }
  visitElements(copy, ({ tagName, properties }) => {
    if (tagName !== "a") return;
    if (strategy === "neutralize") neutralize(properties, settings);
    else harden(properties, settings);
  });
  return copy;
}

/**
 * The old address moves to a data attribute before it is overwritten; the reverse order would save
 * only "#". Anchors without an address stay untouched.
 */
function neutralize(properties: Attributes, { addRelAttributes }: Settings): void {
  if (typeof properties.href !== "string") return;
  properties.dataOriginalHref = properties.href;
  properties.href = "#";
  if (addRelAttributes) properties.rel = "noopener noreferrer";
}

/**
 * Unlike neutralize, this also marks anchors that have no href.
 */
function harden(properties: Attributes, { addReferrerPolicy, addRelAttributes }: Settings): void {
  if (addReferrerPolicy) properties.referrerPolicy = "no-referrer";
  if (!addRelAttributes) return;
  const { rel } = properties;
  // The rel may come as a list or as one text. Both become words, and the set drops repeats while
  // keeping their order: "nofollow noopener" turns into "nofollow noopener noreferrer".
  const tokens = Array.isArray(rel) ? rel : typeof rel === "string" ? rel.split(/\s+/).filter(Boolean) : [];
  properties.rel = [...new Set([...tokens, "noopener", "noreferrer"])].join(" ");
}
