import type { EnexAttachment, EnexNote } from "../enex/enex-note.ts";
import { childrenOf, type EnmlNode, type EnmlRoot } from "../enml/enml-node.ts";

export type ResourceMap = ReadonlyMap<string, EnexAttachment>;

export interface ResourceStats {
  /** How many places of the note show an attachment that it has. */
  readonly linked: number;
  readonly unresolved: readonly { readonly hash: string; readonly type: string }[];
}

/** The attachments of a note by the MD5 of their bytes. */
export function buildResourceMap({ children: [, ...resources] }: EnexNote): ResourceMap {
  return new Map(resources.map((resource) => [resource.data.hash.toLowerCase(), resource]));
}

/** Tells each place that shows an attachment what is known of it. */
export function linkResourcesToContent(tree: EnmlRoot, resources: ResourceMap): ResourceStats {
  const unresolved: { hash: string; type: string }[] = [];
  let linked = 0;
  const visit = (node: EnmlNode): void => {
    for (const child of childrenOf(node)) visit(child);
    if (node.type !== "enMedia") return;
    const { hash, type } = node.attributes;
    const resource = resources.get(hash.toLowerCase());
    if (!resource) {
      unresolved.push({ hash, type });
      return;
    }
    const { mime, width, height, fileName } = resource.data;
    node.resource = {
      data: { mime, ...(width && { width }), ...(height && { height }), ...(fileName && { fileName }) },
    };
    linked += 1;
  };
  visit(tree);
  return { linked, unresolved };
}
