import type { ReactNode } from "react";
import { canOpenAddress } from "../../../../../shared/can-open-address.ts";
import { type ContentNode, textOf, withoutOverrides } from "../content-tree.ts";
import { ContentLink } from "./content-link.tsx";
import { readInternalAddress } from "./internal-address.ts";

const FILE_TYPES: ReadonlySet<string> = new Set(["media", "image"]);

/** Whether a link has no text that one could click on. */
export const isOnlyPicture = (nodes: readonly ContentNode[]): boolean =>
  nodes.some(holdsFile) && nodes.every((node) => textOf(node).trim() === "");

const holdsFile = (node: ContentNode): boolean =>
  typeof node === "object" && (FILE_TYPES.has(node.type) || node.children.some(holdsFile));

/** A click on the picture is for the picture. Where its link leads stands below. */
export function LinkedPicture({ url, children }: { readonly url: string; readonly children: ReactNode }) {
  const { kind, id, heading } = readInternalAddress(url) ?? {};
  // The id of a note in a folder is its path.
  const page = heading ?? (kind === "block" ? id?.replace(/^.*\//s, "") : id);
  if (!page && !canOpenAddress(url)) return children;
  return (
    <div className="content-linked-picture">
      {children}
      <div>
        <ContentLink url={url} text={page ?? ""}>
          {withoutOverrides(page ?? url)}
        </ContentLink>
      </div>
    </div>
  );
}
