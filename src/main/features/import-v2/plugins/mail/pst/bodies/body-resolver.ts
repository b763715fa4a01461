import type { PstBodies } from "../pst-records.ts";
import { deEncapsulateRtf, hasRtfEncapsulationMarker } from "./de-encapsulate-rtf.ts";
import { htmlToMarkdown } from "./html-to-markdown.ts";

const EMPTY = "(empty)";

export interface BodyChoice {
  readonly content: string;
  readonly format: "html" | "text" | "rtf" | "empty";
}

export interface ReadableBody {
  readonly text: string;
  /** Otherwise every character of the text counts. */
  readonly isMarkdown: boolean;
  /** For `FormattedText`, where the text leaves out formats. */
  readonly noted?: string;
  /** What the body was written in. */
  readonly format: BodyChoice["format"];
}

/** Chooses which form of a mail's body is shown. */
export class BodyResolver {
  rtfDeEncapsulated = 0;
  rtfDeEncapsulationFailed = 0;

  /** Pieces of HTML would be no use to a reader, nor to a search. */
  readBody(bodies: PstBodies): ReadableBody {
    const { content, format } = this.resolveBody(bodies);
    if (format !== "html") return { text: content, isMarkdown: false, format };
    const { markdown, noted, isOfPictures } = htmlToMarkdown(content) ?? {};
    const hasText = bodies.bodyText.trim() !== "";
    if (markdown && !(isOfPictures && hasText)) {
      return { text: markdown, isMarkdown: true, format, ...(noted && { noted }) };
    }
    return { text: hasText ? bodies.bodyText : EMPTY, isMarkdown: false, format };
  }

  resolveBody({ bodyHtml, bodyText, bodyRtf }: PstBodies): BodyChoice {
    if (bodyHtml.trim()) return { content: bodyHtml, format: "html" };
    const wrapped = this.#unwrap(bodyRtf);
    if (wrapped) return wrapped;
    if (bodyText.trim()) return { content: bodyText, format: "text" };
    if (bodyRtf.trim()) return { content: bodyRtf, format: "rtf" };
    return { content: EMPTY, format: "empty" };
  }

  #unwrap(rtf: string): BodyChoice | undefined {
    if (!hasRtfEncapsulationMarker(rtf)) return undefined;
    const wrapped = deEncapsulateRtf(rtf);
    if (wrapped) this.rtfDeEncapsulated += 1;
    else this.rtfDeEncapsulationFailed += 1;
    return wrapped;
  }
}
