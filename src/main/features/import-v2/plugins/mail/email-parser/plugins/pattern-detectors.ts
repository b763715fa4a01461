/*
 * Each detector examines a single element and returns a pattern for every rule that it meets, or
 * an empty list. The rules pair a confidence with metadata, and most detectors hand them to one
 * helper that adds the content and its range. Phrases are looked up in the element's whole text,
 * so the elements around a match report it as well. A caller that walks a tree should pass one
 * shared set of texts; otherwise each call builds its own.
 */
import type { Element } from "hast";
import type { EmailPattern } from "../email-metadata.ts";
import { TextContents } from "../tree/text-contents.ts";

/**
 * The confidence and the metadata are all that differs between the patterns of one call.
 */
type Rule = readonly [confidence: number, metadata: EmailPattern["metadata"]];

/** Tried in this order: the first that a text holds counts. */
const SIGNATURE_PHRASES: readonly (readonly [phrase: string, confidence: number])[] = [
  ["sent from my", 0.9],
  ["best regards", 0.8],
  ["sincerely", 0.8],
  ["kind regards", 0.8],
  ["thanks", 0.6],
  ["thank you", 0.7],
  ["unsubscribe", 0.8],
  ["opt out", 0.7],
  ["remove me", 0.7],
  ["privacy policy", 0.6],
  ["terms of service", 0.6],
  ["contact us", 0.5],
  ["this email was sent", 0.7],
  ["do not reply", 0.8],
  ["noreply", 0.8],
  ["automated message", 0.7],
  ["copyright", 0.6],
  ["all rights reserved", 0.6],
];

/** All of these look at one element. The texts of its tree make that quick when many are looked at. */
export function detectSignaturePatterns(element: Element, texts = new TextContents(element)): EmailPattern[] {
  // The rules add up instead of excluding each other: a div of class "signature" that says
  // "sincerely" gives two patterns, 0.6 and 0.8. Only the phrases are limited to one.
  const isDiv = element.tagName === "div";
  const rules: Rule[] = [];
  if (hasClass(element, "gmail_signature")) rules.push([0.7, classRule("gmail_signature")]);
  if (hasClass(element, "signature")) rules.push([0.6, classRule("signature")]);
  if (isDiv && element.properties.id === "signature") rules.push([0.6, { selector: "#signature" }]);
  if (isDiv && hasClass(element, "moz-signature")) rules.push([0.7, classRule("moz-signature")]);
  // The order of the table decides, not the place in the text: "Thanks. Best regards" matches
  // "best regards" with 0.8. Moving an entry can therefore change the confidence of existing
  // mails.
  const phrase = SIGNATURE_PHRASES.find(([text]) => texts.holds(element, text));
  if (phrase) rules.push([phrase[1], { detectionMethod: "text-based", matchedPattern: phrase[0] }]);
  return patternsOf("signature", rules, () => texts.getTextContent(element));
}

export function detectQuotePatterns(element: Element, texts = new TextContents(element)): EmailPattern[] {
  const { className, style } = element.properties;
  const isQuote = hasClass(element, "quoted-text") || hasClass(element, "quote");
  // Searches the raw style text, so the longer property names that begin with "border-left" count
  // too.
  const hasBar = element.tagName === "div" && typeof style === "string" && style.includes("border-left");
  const rules: Rule[] = [];
  // A blockquote of class "gmail_quote" meets two rules and is reported with 0.9 and 0.95.
  if (element.tagName === "blockquote") rules.push([0.9, { selector: "blockquote" }]);
  if (hasClass(element, "gmail_quote")) rules.push([0.95, classRule("gmail_quote")]);
  if (isQuote) rules.push([0.85, { className, selector: `.${className}` }]);
  if (hasBar) rules.push([0.75, { selector: 'div[style*="border-left"]' }]);
  return patternsOf("quote", rules, () => texts.getTextContent(element));
}

export function detectReplyPatterns(element: Element, texts = new TextContents(element)): EmailPattern[] {
  const holds = (phrase: string) => texts.holds(element, phrase);
  // Both phrases have to be within the same div, in whatever order. Elements of other kinds can
  // report a reply only through the indicator phrases below.
  const isSeparator = element.tagName === "div" && holds("on ") && holds("wrote:");
  const isIndicator = holds("reply separator") || holds("original message");
  const rules: Rule[] = [];
  if (isSeparator) rules.push([0.7, { detectionMethod: "reply-separator" }]);
  if (isIndicator) rules.push([0.6, { detectionMethod: "reply-indicator" }]);
  // Unlike the other detectors, this one gives its content in lower case.
  return patternsOf("reply", rules, () => texts.getLowerCaseText(element));
}

/** Also the block of headers above a forwarded mail. */
export function detectForwardPatterns(element: Element, texts = new TextContents(element)): EmailPattern[] {
  const holds = (phrase: string) => texts.holds(element, phrase);
  // "begin forwarded message" holds the first of these.
  const isForward = holds("forwarded message") || holds("fwd:");
  // One header name alone is too common in running text, so all three are required. The resulting
  // type is "header", which is separate from "forward"; an element can yield both.
  const hasHeaders = holds("from:") && holds("sent:") && holds("to:");
  const getContent = () => texts.getTextContent(element);
  const forward: Rule[] = isForward ? [[0.9, { detectionMethod: "forward-header" }]] : [];
  const header: Rule[] = hasHeaders ? [[0.85, { detectionMethod: "email-header" }]] : [];
  return [...patternsOf("forward", forward, getContent), ...patternsOf("header", header, getContent)];
}

export function detectTrackingPatterns(element: Element, texts = new TextContents(element)): EmailPattern[] {
  const { tagName } = element;
  // Looks for the words in the visible text, not in addresses or attributes. Images are reported
  // whether or not they hold such a word.
  const isTracking = ["pixel", "tracking", "analytics"].some((word) => texts.holds(element, word));
  if (!isTracking && tagName !== "img") return [];
  const text = texts.getTextContent(element);
  return [
    {
      type: "tracking",
      confidence: 0.7,
      content: text || "[tracking element]",
      location: { start: 0, end: Math.max(1, text.length) },
      metadata: { detectionMethod: "tracking-element", elementType: tagName },
    },
  ];
}

/**
 * Compares whole class names: "gmail_signature" does not count as "signature". An element without
 * a class list yields false.
 */
function hasClass({ properties: { className } }: Element, name: string): boolean {
  return Array.isArray(className) && className.includes(name);
}

function classRule(name: string): EmailPattern["metadata"] {
  return { className: name, selector: `.${name}` };
}

/** One pattern for each rule that holds. */
function patternsOf(type: string, rules: readonly Rule[], getContent: () => string): EmailPattern[] {
  // Returns before getContent is called, so no text is built for the many elements that meet no
  // rule.
  if (rules.length === 0) return [];
  const content = getContent();
  // All patterns of one call share this object, so changing the range of one would change the
  // others.
  const location = { start: 0, end: content.length };
  return rules.map(([confidence, metadata]) => ({ type, confidence, content, location, metadata }));
}
