import type { PstBodies } from "../pst-records.ts";
import { deEncapsulateRtf, hasRtfEncapsulationMarker } from "./de-encapsulate-rtf.ts";

export interface BodyChoice {
  readonly content: string;
  readonly format: "html" | "text" | "rtf" | "empty";
}

/** Chooses which form of a mail's body is shown. */
export class BodyResolver {
  rtfDeEncapsulated = 0;
  rtfDeEncapsulationFailed = 0;

  resolveBody({ bodyHtml, bodyText, bodyRtf }: PstBodies): BodyChoice {
    if (bodyHtml.trim()) return { content: bodyHtml, format: "html" };
    const wrapped = this.#unwrap(bodyRtf);
    if (wrapped) return wrapped;
    if (bodyText.trim()) return { content: bodyText, format: "text" };
    if (bodyRtf.trim()) return { content: bodyRtf, format: "rtf" };
    return { content: "(empty)", format: "empty" };
  }

  #unwrap(rtf: string): BodyChoice | undefined {
    if (!hasRtfEncapsulationMarker(rtf)) return undefined;
    const wrapped = deEncapsulateRtf(rtf);
    if (wrapped) this.rtfDeEncapsulated += 1;
    else this.rtfDeEncapsulationFailed += 1;
    return wrapped;
  }
}
