/*
 * Builds the block of a note itself, not of its paragraphs: the title, the dates, the tags
 * gathered from all runs of the text, and the attached files. The caller supplies the uid, the
 * container and the decoded paragraphs; this code reads no database. Facts about the entity are
 * copied and extended, so the objects passed in stay as they were.
 */
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { sourceTimeOrEpoch } from "../../../framework/source-time-or-epoch.ts";
import { normalizeHashtags } from "../../../shared/vocabulary/source-tags.ts";
import type { NoteParagraph } from "../body/note-paragraph.ts";
import type { AttachmentComponent } from "../entities/attachment-entities.ts";
import { convertAppleTimestamp, type EntityFacts } from "../entities/note-entities.ts";
import type { NoteRow } from "../source/notes-rows.ts";

export const noteUidOf = ({ ZIDENTIFIER, Z_PK }: Pick<NoteRow, "ZIDENTIFIER" | "Z_PK">): string =>
  `note-${ZIDENTIFIER ?? Z_PK}`;

export interface NoteBlockFacts {
  readonly uid: string;
  readonly container: string | null;
  readonly paragraphs: readonly NoteParagraph[];
  readonly facts: EntityFacts;
  readonly components: readonly AttachmentComponent[];
  /** Of the attachments that stand in the text. */
  readonly shownIdentifiers: ReadonlySet<string | undefined>;
  readonly isLocked: boolean;
}

export function buildNoteBlock(note: NoteRow, block: NoteBlockFacts): PluginBlockOutput {
  const { uid, container, paragraphs, facts, components, shownIdentifiers, isLocked } = block;
  const runs = paragraphs.flatMap(({ characterRuns }) => characterRuns);
  const hashtags = runs.flatMap(({ hashtag }) => hashtag ?? []);
  // Duplicates are dropped after normalising, so two spellings that become the same tag count
  // once.
  const tags = [...new Set(normalizeHashtags(hashtags))];
  // Serves three times: as creation time, as change time when the note has none, and for the
  // sequence. The sequence is in whole seconds and at least 0, so 1500 ms gives 1, and a missing
  // date or one before 1970 gives 0.
  const created = convertAppleTimestamp(note.ZCREATIONDATE3);
  return {
    source_uid: uid,
    content: note.ZTITLE1 || paragraphs.find(({ text }) => text.trim())?.text.trim() || "Untitled Note",
    ctime: sourceTimeOrEpoch(created),
    mtime: sourceTimeOrEpoch(convertAppleTimestamp(note.ZMODIFICATIONDATE1) ?? created),
    structure_type: "sequence",
    is_boundary: true,
    is_entry: true,
    container,
    // A place in a list would change with every other note.
    sequence: Math.max(0, Math.floor((created?.getTime() ?? 0) / 1000)),
    metadata: {
      ...facts,
      entity: {
        ...facts.entity,
        variant: String(facts.entity.properties?.variant),
        properties: { ...facts.entity.properties, tags },
      },
      ...(components.length > 0 && {
        // What stands in the text is shown there. Only other files are shown with the title.
        component_entities: components.map((component) => {
          const { attachment_identifier, resource_uri } = component.entity_properties;
          // A component without a resource_uri is marked as below too, even if its identifier
          // doesn't occur in the text.
          const isShownHere = resource_uri && !shownIdentifiers.has(attachment_identifier);
          return isShownHere ? component : { ...component, source: "below" };
        }),
      }),
      // A title is no markup, even if it looks like some.
      processed_data: { contentType: "raw", ...(isLocked && { is_locked: true }) },
    },
  };
}
