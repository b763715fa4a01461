import type { ResearchHit } from "../../../../../../shared/vault-query/vault-query-envelope.ts";
import { beginningToRead } from "../../../../libs/beginning-of.ts";
import type { WholeBlock } from "../../../block-navigation/queries/query-block-content.ts";
import { toBlockUri, toIsoText } from "../../to-research-hit.ts";

/** What a hydration finds. What the reader may not see is in neither list. */
export interface HydrationAnswer<Hit extends ResearchHit = ResearchHit> {
  readonly hits: readonly Hit[];
  readonly extraLimitations?: readonly string[];
}

const EXCERPT_LENGTH = 240;

export function toHydrationHit({ content, ctime, mtime, ...block }: WholeBlock): ResearchHit {
  return {
    id: block.id,
    sourceUid: block.sourceUid,
    uri: toBlockUri(block.id),
    datastoreId: block.datastoreId,
    datastoreName: block.datastoreName,
    ctime: toIsoText(ctime),
    mtime: toIsoText(mtime),
    excerpt: content.length > EXCERPT_LENGTH ? `${beginningToRead(content, EXCERPT_LENGTH)}...` : content,
  };
}
