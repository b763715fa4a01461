/*
 * Passes HTML blocks on to Markdown with a blank line after them, or keeps only the text between
 * their tags and notes the loss.
 */
import type { TransformContext } from "../transform-context.ts";
import type { TransformAnnotation, TransformOutput } from "../transform-rule.ts";
import { MarkdownRule } from "./markdown-rule.ts";

const TAG = /<[^>]*>/g;

/** HTML, which Markdown may contain, unless the user wants none. */
export class MarkdownHtmlBlockRule extends MarkdownRule {
  constructor() {
    super({ type: "html_block", description: "HTML within Markdown", group: "advanced" });
  }

  override transform(
    _annotation: TransformAnnotation,
    children: readonly string[],
    { options }: TransformContext,
  ): TransformOutput {
    const html = children.join("");
    // Only an explicit `false` turns HTML off; an option that isn't set lets it through.
    if (options.markdownHtmlPassthrough !== false) return { output: `${html}\n\n` };
    // A block made of tags alone leaves no text, and then not even its blank line is written.
    const text = html.replace(TAG, "").trim();
    return text === ""
      ? strip("", "HTML passthrough disabled — HTML block stripped entirely")
      : strip(`${text}\n\n`, "HTML passthrough disabled — HTML block tags stripped");
  }
}

const strip = (output: string, lossinessNotes: string): TransformOutput => ({
  output,
  metadata: { lossinessNotes },
});
