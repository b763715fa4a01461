import type { BlockMetadata } from "../../../../framework/block-metadata.ts";
import type { PluginBlockOutput } from "../../../../framework/plugin-block-output.ts";
import { cutLongPart } from "../../../../shared/markdown/typed-text.ts";
import { DocumentShapes } from "../../../../shared/vocabulary/shapes.ts";
import { buildEnvelopeMetadata } from "../../build-envelope-metadata.ts";
import { FormattedText } from "../../email-parser/markdown/formatted-text.ts";
import { splitContentIntoParagraphs } from "../../split-content-into-paragraphs.ts";
import type { EmailBody } from "./body-converter.ts";
import { dateOf, extractEmailEntity } from "./email-entity.ts";
import { type SourceArchiveRef, toEmailProvenance } from "./email-provenance.ts";
import type { ThreadedEmail } from "./threaded-email.ts";

const DATASOURCE = "mbox";
/** An asterisk in a subject is one. */
const RAW = { contentType: "raw" };

/** No window shows more in one piece. Only logs and the like are longer. */
const MAX_PARAGRAPH_LENGTH = 100_000;

export const envelopeUidOf = ({ id }: Pick<ThreadedEmail, "id">): string => `${id}:envelope`;

/** The mail, its envelope, and the paragraphs of its body below that. */
export function buildEmailBlocks(
  email: ThreadedEmail,
  body: EmailBody,
  archive: SourceArchiveRef,
): PluginBlockOutput[] {
  const time = dateOf(email);
  const common = { ctime: time, mtime: time, is_boundary: false, is_entry: false } as const;
  const title = email.subject || "(no subject)";
  const envelope = envelopeUidOf(email);
  const described = extractEmailEntity(email);
  const bodyFormat = email.htmlContent ? "html" : "text";
  const paragraphs = splitContentIntoParagraphs(body.text).flatMap((text) => cutWhenLong(text, body));
  const formatted = body.noted ? new FormattedText(body.noted) : undefined;
  return [
    {
      ...common,
      source_uid: email.id,
      content: title,
      container: null,
      sequence: email.threadSequence,
      structure_type: "tree",
      is_boundary: true,
      is_entry: true,
      metadata: {
        ...described,
        original: toEmailProvenance(email, archive),
        processed_data: {
          blockType: "email",
          ...RAW,
          hasAttachments: email.hasAttachments,
          attachmentCount: email.attachments.length,
        },
        display_metadata: { shouldDisplay: true, blockType: "email", hasThread: true, bodyFormat },
      },
    },
    {
      ...common,
      source_uid: envelope,
      content: title,
      container: email.id,
      sequence: 0,
      structure_type: "sequence",
      metadata: {
        shape: DocumentShapes.item.emailEnvelope(),
        processed_data: { blockType: "email-envelope", datasource: DATASOURCE, ...RAW },
        envelope: buildEnvelopeMetadata(described.entity.properties, bodyFormat),
      },
    },
    ...paragraphs.map((content, index) => ({
      ...common,
      source_uid: `${email.id}:p:${index}`,
      content,
      container: envelope,
      sequence: index,
      structure_type: "sequence" as const,
      metadata: describeParagraph(body, formatted?.writeParagraph(content)),
    })),
  ];
}

function cutWhenLong(paragraph: string, { isMarkdown }: EmailBody): string[] {
  if (paragraph.length <= MAX_PARAGRAPH_LENGTH) return [paragraph];
  const pieces = [...cutLongPart(paragraph)];
  const [fence] = (isMarkdown && /^`{3,}/.exec(paragraph)) || [];
  if (!fence) return pieces;
  return pieces.map((code, index) => {
    const start = index > 0 ? `${fence}\n` : "";
    const end = index < pieces.length - 1 ? `\n${fence}` : "";
    return start + code + end;
  });
}

const describeParagraph = ({ isMarkdown }: EmailBody, rawContent: string | undefined): BlockMetadata => ({
  shape: DocumentShapes.item.paragraph(),
  processed_data: { blockType: "email-body", datasource: DATASOURCE, ...(!isMarkdown && RAW) },
  ...(rawContent && { rawContent }),
});
