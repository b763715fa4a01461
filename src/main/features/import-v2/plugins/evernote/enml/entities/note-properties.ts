import { withoutAbsent } from "../../../../parsing/without-absent.ts";
import type { EnexNote } from "../../enex/enex-note.ts";
import type { ResourceMap } from "../../notes/link-resources.ts";
import { bodyOf } from "../blocks/enml-block-detector.ts";
import { childrenOf, type EnmlNode } from "../enml-node.ts";
import { toISO8601 } from "./component-entities.ts";
import { WordCounter } from "./word-counter.ts";

interface BodyFacts {
  readonly externalLinks: readonly string[];
  readonly hasMedia: boolean;
  readonly wordCount: number;
}

export function buildNoteProperties(
  note: EnexNote,
  resources: ResourceMap,
  notebook?: string,
): Record<string, unknown> {
  const { title, tags, created, updated, noteAttributes = {} } = note.data;
  const { latitude, longitude, altitude, placeName, reminderTime, reminderDoneTime, reminderOrder } =
    noteAttributes;
  const { externalLinks, hasMedia, wordCount } = readBody(bodyOf(note));
  return withoutAbsent({
    platform: "evernote",
    title,
    tags: tags.length > 0 ? tags : undefined,
    created_at: toISO8601(created),
    updated_at: toISO8601(updated),
    author: noteAttributes.author,
    has_backlinks: false,
    backlinks: [],
    has_forward_links: externalLinks.length > 0,
    forward_links: externalLinks.length > 0 ? externalLinks : undefined,
    has_media: resources.size > 0 || hasMedia,
    word_count: wordCount,
    is_daily_note: false,
    notebook,
    source_url: noteAttributes.sourceUrl,
    ...(latitude !== undefined && { latitude, longitude, altitude, place_name: placeName }),
    ...(reminderTime && {
      reminder_time: toISO8601(reminderTime),
      reminder_done_time: toISO8601(reminderDoneTime),
      reminder_order: reminderOrder,
    }),
  });
}

function readBody(root: EnmlNode | undefined): BodyFacts {
  const words = new WordCounter();
  const externalLinks: string[] = [];
  let hasMedia = false;
  const visit = (node: EnmlNode): void => {
    words.passEdge(node);
    if (node.type === "enmlText") words.addText(node.value);
    else if (node.type === "enMedia") hasMedia = true;
    else if (node.type === "enmlElement" && node.name === "a") {
      const { href = "" } = node.attributes ?? {};
      if (/^https?:\/\//.test(href)) externalLinks.push(href);
    }
    for (const child of childrenOf(node)) visit(child);
    words.passEdge(node);
  };
  if (root) visit(root);
  return { externalLinks, hasMedia, wordCount: words.count };
}
