/*
 * Draws a referenced block where the reference stands. The block comes from findBlock through the
 * query cache, is parsed into content nodes and goes to the caller's draw, which may meet further
 * references; LevelContext counts how deeply these are nested. The shape of the nodes and
 * InLinkContext then decide between bare content, a link and a box, and an embedded block outside
 * a link also gets the lines directly below it.
 */
import { useQuery } from "@tanstack/react-query";
import { createContext, type ReactNode, use } from "react";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { readListedText } from "../../../../../shared/reading/read-listed-text.ts";
import { useAccount } from "../../queries/account.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { queryRows, type RowQuery } from "../../queries/query-rows.ts";
import { placeOfBlock } from "../../reading/place-of-block.ts";
import { useContentScope } from "../content-scope.ts";
import { type ContentNode, isRunningText, toContentTree } from "../content-tree.ts";
import { findBlock } from "./find-block.ts";
import { keepFromButtons } from "./find-clicked.ts";
import { InLinkContext } from "./in-link-context.ts";
import type { InternalAddress } from "./internal-address.ts";

interface BlockReferenceProps {
  readonly target: InternalAddress;
  /** Stands for the block while nothing is known of it. */
  readonly source: string;
  /** Shows the block with what lies below it. */
  readonly isEmbedded?: boolean;
  readonly draw: (nodes: readonly ContentNode[]) => ReactNode;
}

/** References may lead in a circle. */
const MOST_LEVELS = 3;
const MOST_LINES = 50;

/** Such as a box or another reference: pictures need room of their own. */
const SMALL_OBJECTS: ReadonlySet<string> = new Set(["roam_component", "roam_attribute", "transclusion"]);

const isSmallObject = (node: ContentNode): boolean =>
  typeof node === "object" && SMALL_OBJECTS.has(node.type);

const LevelContext = createContext(0);

/** The text of another block, in the place of the reference to it. */
export function BlockReference({ target, source, isEmbedded = false, draw }: BlockReferenceProps) {
  const scope = useContentScope();
  const level = use(LevelContext);
  const isInLink = use(InLinkContext);
  // Levels start at 0, so 0, 1 and 2 are drawn and a fourth reference in a chain shows its source.
  // That ends a circle such as A to B to A.
  const isShown = useAccount().settings.renderBlockRefs !== false && level < MOST_LEVELS;
  const { data: block, isPending } = useQuery({
    queryKey: [QueryFamily.CONTENT, scope?.vaultId, "reference", scope?.datastoreId, target],
    enabled: isShown && scope !== null,
    queryFn: () => findBlock(scope!, target),
  });
  // What is known already is given out also when nobody asked for it.
  if (!isShown || !scope) return source;
  // A finished search without a block gives null, and a failed one undefined; both end the pending
  // state and show the source.
  if (!block) return isPending ? "…" : source;
  const nodes = toContentTree(readListedText(block));
  // Unwraps one level, so a single paragraph gives its inline content, while a bare string stays
  // as it is.
  const lines = nodes.flatMap((node) => (typeof node === "object" ? node.children : node));
  // Two paragraphs, or one that holds a picture, are no line and get a box. So does a block
  // without any nodes.
  const isLine = nodes.length === 1 && lines.every((node) => isRunningText(node) || isSmallObject(node));
  return (
    <LevelContext value={level + 1}>
      {isInLink ? (
        draw(lines)
      ) : isEmbedded || !isLine ? (
        <div className="content-embedded">
          {draw(nodes)}
          {isEmbedded && <LinesBelow block={block} draw={draw} />}
          <a href={placeOfBlock(block)} className="content-source">
            Open
          </a>
        </div>
      ) : (
        <a href={placeOfBlock(block)} className="content-reference" onClick={keepFromButtons}>
          <InLinkContext value={true}>{draw(lines)}</InLinkContext>
        </a>
      )}
    </LevelContext>
  );
}

/**
 * Rendered inside the raised LevelContext, so references in these lines count towards the same
 * limit.
 */
function LinesBelow({ block, draw }: { readonly block: UiBlock } & Pick<BlockReferenceProps, "draw">) {
  const scope = useContentScope();
  const { data: lines = [] } = useQuery({
    queryKey: [QueryFamily.CONTENT, scope?.vaultId, "below", block._id],
    enabled: scope !== null,
    queryFn: () => readBelow(scope!.vaultId, block._id),
  });
  // Covers loading and failure too, as the lines default to an empty list.
  if (lines.length === 0) return null;
  return (
    <ul>
      {lines.map((line) => (
        <li key={line._id}>{draw(toContentTree(readListedText(line)))}</li>
      ))}
    </ul>
  );
}

/**
 * Fetches direct children only, in their sequence, and no more than MOST_LINES.
 */
async function readBelow(database: string, id: number): Promise<readonly UiBlock[]> {
  const request: RowQuery<"blocks"> = {
    database,
    entity: "blocks",
    filters: [{ field: "container", operator: "eq", value: id }],
    sorts: [{ field: "sequence", direction: "asc" }],
    pagination: { limit: MOST_LINES, offset: 0 },
  };
  return (await queryRows(request)).data;
}
