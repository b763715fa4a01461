/*
 * Turns one mail record and its resolved body into a flat list of blocks. Nesting is expressed
 * only through container: the mail points to the emails root, the envelope to the mail, and the
 * paragraphs to the envelope. The caller supplies the mail's place under the root, while the
 * envelope and paragraphs count their own sequence from 0. Entity data is extracted once and
 * serves both the mail's metadata and the envelope's.
 */
import type { PluginBlockOutput } from "../../../../framework/plugin-block-output.ts";
import { DocumentShapes } from "../../../../shared/vocabulary/shapes.ts";
import { buildEnvelopeMetadata } from "../../build-envelope-metadata.ts";
import { FormattedText } from "../../email-parser/markdown/formatted-text.ts";
import { splitContentIntoParagraphs } from "../../split-content-into-paragraphs.ts";
import type { ReadableBody } from "../bodies/body-resolver.ts";
import type { PstEmailRecord } from "../pst-records.ts";
import { computePropertyFlags } from "./property-flags.ts";
import { extractEmailEntity, PLATFORM } from "./pst-entities.ts";
import { ROOT_IDS } from "./root-blocks.ts";

/**
 * Paragraphs use this id as their container, so both must be derived from the same sourceUid in
 * the same way.
 */
export const envelopeUidOf = ({ sourceUid }: PstEmailRecord): string => `${sourceUid}:envelope`;

/** The mail, its envelope, and the paragraphs of its body below that. */
export function buildEmailBlocks(
  email: PstEmailRecord,
  { text, isMarkdown, format, noted }: ReadableBody,
  sequence: number,
): PluginBlockOutput[] {
  const { sourceUid, subject, ctime, mtime } = email;
  const common = { ctime, mtime, structure_type: "sequence", is_boundary: false, is_entry: false } as const;
  const envelope = envelopeUidOf(email);
  const described = extractEmailEntity(email);
  // A mail without a body is reported as text, so neither the display metadata nor the envelope
  // ever gets the value "empty".
  const bodyFormat = format === "empty" ? "text" : format;
  // An incomplete mail with an empty body gets no paragraph, while a complete one still shows the
  // resolver's placeholder "(empty)".
  const paragraphs = format === "empty" && email.isIncomplete ? [] : splitContentIntoParagraphs(text);
  // One instance serves all paragraphs, which are passed to it in reading order. Without noted
  // formats there is none, and no paragraph gets a rawContent.
  const formatted = noted ? new FormattedText(noted) : undefined;
  return [
    {
      source_uid: sourceUid,
      content: subject,
      container: ROOT_IDS.emails,
      sequence,
      ctime,
      mtime,
      structure_type: "tree",
      is_boundary: true,
      is_entry: true,
      metadata: {
        ...described,
        original: describeOriginal(email),
        processed_data: {
          blockType: "email",
          datasource: PLATFORM,
          thread_id: email.threadId,
          original_folder_path: email.originalFolderPath,
        },
        display_metadata: { shouldDisplay: true, blockType: "email", hasThread: true, bodyFormat },
      },
    },
    {
      ...common,
      source_uid: envelope,
      content: subject,
      container: sourceUid,
      sequence: 0,
      metadata: {
        shape: DocumentShapes.item.emailEnvelope(),
        processed_data: { blockType: "email-envelope", datasource: PLATFORM },
        envelope: buildEnvelopeMetadata(described.entity.properties, bodyFormat),
      },
    },
    ...paragraphs.map((content, index) => ({
      ...common,
      source_uid: `${sourceUid}:p:${index}`,
      content,
      container: envelope,
      sequence: index,
      metadata: {
        shape: DocumentShapes.item.paragraph(),
        propertyFlags: computePropertyFlags([], content),
        processed_data: {
          blockType: "email-body",
          datasource: PLATFORM,
          ...(isMarkdown && { parserDatasource: "markdown" }),
        },
        ...describeFormats(formatted?.writeParagraph(content)),
      },
    })),
  ];
}

/**
 * Undefined or an empty string spreads to nothing, so the key is left out rather than set to an
 * empty value.
 */
const describeFormats = (rawContent: string | undefined) => rawContent && { rawContent };

function describeOriginal(email: PstEmailRecord) {
  const { messageClass, internetMessageId, conversationTopic, senderName, senderEmail, to, cc, bcc } = email;
  return { messageClass, internetMessageId, conversationTopic, senderName, senderEmail, to, cc, bcc };
}
