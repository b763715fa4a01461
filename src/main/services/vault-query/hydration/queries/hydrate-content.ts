import { parseRecord } from "../../../../../../shared/values.ts";
import type { ResearchHit } from "../../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import {
  type BlockContentRow,
  queryBlockContent,
} from "../../../block-navigation/queries/query-block-content.ts";
import type { VisibleBlocksRequest } from "../../../reading-scope/fetch-visible-blocks.ts";
import { findContinued } from "../../reading/continue-texts.ts";
import { describeAppointment } from "../../reading/describe-appointment.ts";
import { placeTexts } from "../../reading/place-texts.ts";
import { type HydrationAnswer, toHydrationHit } from "./hydration-hit.ts";

type ContentHit = ResearchHit &
  Pick<BlockContentRow, "content" | "annotations"> & {
    /** Whether its text goes on in the blocks below, or its calendar tells more of it. */
    readonly goesOn?: boolean;
  };

const METADATA = "SELECT _id, metadata FROM block WHERE _id IN (SELECT value FROM json_each(?))";

export function hydrateContent(
  db: QueryConnection,
  request: VisibleBlocksRequest,
): HydrationAnswer<ContentHit> {
  const { rows, parseErrors } = queryBlockContent(db, request);
  const ids = rows.map(({ id }) => id);
  const places = placeTexts(db, ids, request.reader);
  const continued = findContinued(db, ids, request.reader);
  const described = findDescribed(
    db,
    ids.filter((id) => places.get(id)?.appointment),
  );
  return {
    hits: rows.map((row) => ({
      ...places.get(row.id),
      ...toHydrationHit(row),
      content: row.content,
      annotations: row.annotations,
      ...((continued.has(row.id) || described.has(row.id)) && { goesOn: true }),
    })),
    extraLimitations: parseErrors.map((id) => `annotations-parse-error:${id}`),
  };
}

/** The appointments of which more is known than when and where they are, such as a link to the meeting. */
function findDescribed(db: QueryConnection, ids: readonly number[]): ReadonlySet<number> {
  const stored = db.all<{ _id: number; metadata: string | null }>(METADATA, JSON.stringify(ids));
  const described = stored.filter(({ metadata }) => {
    const appointment = describeAppointment(parseRecord(metadata) ?? {});
    return appointment && appointment.details.length > appointment.time.length;
  });
  return new Set(described.map(({ _id }) => _id));
}
