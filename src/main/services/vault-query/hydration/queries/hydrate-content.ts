import type { ResearchHit } from "../../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import {
  type BlockContentRow,
  queryBlockContent,
} from "../../../block-navigation/queries/query-block-content.ts";
import type { VisibleBlocksRequest } from "../../../reading-scope/fetch-visible-blocks.ts";
import { findContinued } from "../../reading/continue-texts.ts";
import { placeTexts } from "../../reading/place-texts.ts";
import { type HydrationAnswer, toHydrationHit } from "./hydration-hit.ts";

type ContentHit = ResearchHit &
  Pick<BlockContentRow, "content" | "annotations"> & {
    /** Whether its text goes on in the blocks below. */
    readonly goesOn?: boolean;
  };

export function hydrateContent(
  db: QueryConnection,
  request: VisibleBlocksRequest,
): HydrationAnswer<ContentHit> {
  const { rows, parseErrors } = queryBlockContent(db, request);
  const ids = rows.map(({ id }) => id);
  const places = placeTexts(db, ids, request.reader);
  const continued = findContinued(db, ids, request.reader);
  return {
    hits: rows.map((row) => ({
      ...places.get(row.id),
      ...toHydrationHit(row),
      content: row.content,
      annotations: row.annotations,
      ...(continued.has(row.id) && { goesOn: true }),
    })),
    extraLimitations: parseErrors.map((id) => `annotations-parse-error:${id}`),
  };
}
