/*
 * Walks the whole tree once and lets every enabled detector look at each element. What they find
 * is appended to the patterns shared through the context, and the reply and forward flags are
 * derived from it. The tree itself is returned unchanged.
 */
import type { EmailPattern } from "../email-metadata.ts";
import type { SyncEmailParserPlugin } from "../email-parser-plugin.ts";
import { TextContents } from "../tree/text-contents.ts";
import { visitElements } from "../tree/visit-elements.ts";
import {
  detectForwardPatterns,
  detectQuotePatterns,
  detectReplyPatterns,
  detectSignaturePatterns,
  detectTrackingPatterns,
} from "./pattern-detectors.ts";

export interface IdentifyEmailPatternsOptions {
  readonly detectSignatures?: boolean;
  readonly detectQuotes?: boolean;
  readonly detectReplies?: boolean;
  readonly detectForwards?: boolean;
  /** Added to every mail's, ahead of the detected ones. */
  readonly customPatterns?: readonly EmailPattern[];
}

/** Finds signatures, quotes, replies, forwarded mails and the like. */
export function identifyEmailPatterns({
  detectSignatures = true,
  detectQuotes = true,
  detectReplies = true,
  detectForwards = true,
  customPatterns = [],
}: IdentifyEmailPatternsOptions = {}): SyncEmailParserPlugin {
  // The order here is the order of the patterns found in one element. Tracking detection has no
  // option and is always on.
  const detectors = [
    ...(detectSignatures ? [detectSignaturePatterns] : []),
    ...(detectQuotes ? [detectQuotePatterns] : []),
    ...(detectReplies ? [detectReplyPatterns] : []),
    ...(detectForwards ? [detectForwardPatterns] : []),
    detectTrackingPatterns,
  ];
  return {
    name: "identifyEmailPatterns",
    priority: 80,
    transform(tree, { patterns, metadata }) {
      const found = [...customPatterns];
      // One instance serves the entire walk, so the detectors share the texts instead of each
      // building its own.
      const texts = new TextContents(tree);
      visitElements(tree, (element) => {
        for (const detect of detectors) found.push(...detect(element, texts));
      });
      // The array belongs to the context and has to be filled in place. Pushing one at a time
      // avoids a spread with so many arguments that the call could fail.
      for (const pattern of found) patterns.push(pattern);
      // Looks at this run's patterns, the caller's included, and overwrites an earlier flag.
      metadata.context.isReply = found.some(({ type }) => type === "reply");
      metadata.context.isForward = found.some(({ type }) => type === "forward");
      return tree;
    },
  };
}
