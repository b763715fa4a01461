/*
 * Decides which kind of node an embedded component becomes and by which edge the block points to
 * it. The checks run from the most telling property to the vaguest, and the first match wins, so
 * their order matters.
 */
import type { ComponentEntity } from "./component-entities.ts";
import { firstText } from "./first-text.ts";
import type { EdgeDirection } from "./projection-records.ts";

export interface ComponentMapping {
  readonly componentKind: string;
  readonly direction: EdgeDirection;
  readonly edgeKind: string;
  /** Whether it also tells a programming language. */
  readonly emitsLanguage: boolean;
  /** Artifacts have versions; files are known by their content or their address. */
  readonly reading: "file" | "artifact";
}

const MEDIA: ReadonlySet<string> = new Set(["Audio", "File", "Image", "Pdf", "Video"]);
const PAGES: ReadonlySet<string> = new Set(["Bookmark", "Citation", "Document"]);

/** Nothing for what says too little to be recognised elsewhere. */
export function findComponentMapping(component: ComponentEntity): ComponentMapping | undefined {
  const { entityType, relationship, properties } = component;
  const artifact = firstText(properties, "artifact_id") !== undefined;
  const map = (componentKind: string, edgeKind: string): ComponentMapping => ({
    componentKind,
    edgeKind,
    direction: "primary-subject",
    emitsLanguage: entityType === "Snippet",
    reading: artifact ? "artifact" : "file",
  });
  // Comes first, so a Bookmark with an artifact_id is a contained artifact and not a web page.
  if (artifact || entityType === "Snippet") return map(entityType, "CONTAINS");
  // Settled entirely in here: a Reference without target or name gets nothing, even if its
  // relationship is "attachment".
  if (entityType === "Reference") {
    if (firstText(properties, "target_uid")) return map("Document", "LINKS_TO");
    return firstText(properties, "name") ? map("Topic", "MENTIONS") : undefined;
  }
  // A page without an address falls through and is mapped only if it is attached.
  if (PAGES.has(entityType) && firstText(properties, "url", "source_url")) {
    return map("WebPage", entityType === "Bookmark" ? "LINKS_TO" : "CITES");
  }
  if (MEDIA.has(entityType) || relationship === "attachment") return map(entityType, "CONTAINS");
  return undefined;
}
