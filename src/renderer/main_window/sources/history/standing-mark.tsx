import type { TimelineEvent } from "../../../../main/services/datastore/review/review-records.ts";
import { Badge } from "../../primitives/badge.tsx";
import { STANDINGS } from "./standings.ts";

/** Says in one word how an event stands to what the source is now. */
export function StandingMark({ standing }: Pick<TimelineEvent, "standing">) {
  const mark = STANDINGS[standing];
  if (!mark) return null;
  return (
    <span title={mark.meaning}>
      <Badge tone={mark.tone}>{mark.label}</Badge>
    </span>
  );
}
