/*
 * Merges two histories into one list, newest first: the vault's latest events and the rewinds.
 * Both are turned into the same `Happening` shape, so sorting and drawing needn't tell them apart.
 * The tile's state follows the activity query alone.
 */
import { activityKindOf, describeRewind, nameSubject } from "../activity/describe-activity.ts";
import type { Happening } from "../activity/timeline.tsx";
import { useRewinds } from "../activity/use-history.ts";
import { useReadableDatastores } from "../queries/datastores.ts";
import { placeOfDatastore } from "../reading/place-of-block.ts";
import { hrefTo } from "../routing/route.ts";
import { useLatestActivity } from "./dashboard-queries.ts";
import { FittingList } from "./fitting-list.tsx";
import { MoreLink, Tile, TileRow, TileTime } from "./tile.tsx";

/** No filter: what happened to any source. */
const ALL = {};

/** What arrived or went lately. */
export function ActivityTile() {
  const activity = useLatestActivity();
  // Takes the first page of rewinds, and an empty list until it is there, so slow rewinds don't
  // hold back the events.
  const rewinds = useRewinds(ALL).data?.pages[0]?.rewinds ?? [];
  const { data: sources = [] } = useReadableDatastores();
  const events = activity.data?.events.map((event): Happening => {
    const { icon, describe } = activityKindOf(event.type);
    // A source that isn't among the readable ones gives no `href`, and the row then links to the
    // activity page.
    const source = sources.find(({ _id }) => _id === event.datastoreId);
    return {
      key: String(event.id),
      time: event.ctime,
      icon,
      subject: nameSubject(event),
      text: describe(event),
      ...(source && { href: placeOfDatastore(source._id) }),
    };
  });
  // Stays undefined until the events arrive, so rewinds aren't shown alone as if they were the
  // whole history.
  const happenings = events && [...events, ...rewinds.map(describeRewind)];
  return (
    <Tile title="Activity" aside={<MoreLink to="/activity">All activity</MoreLink>} query={activity}>
      <FittingList
        items={happenings?.toSorted((one, other) => other.time - one.time)}
        rowPx={48}
        keyOf={({ key }) => key}
        empty="Imports and changes show up here."
      >
        {({ icon: Icon, subject, text, time, href = hrefTo("/activity") }) => (
          <TileRow
            href={href}
            icon={<Icon aria-hidden className="size-4" />}
            title={subject}
            aside={<TileTime of={time} />}
            note={text}
          />
        )}
      </FittingList>
    </Tile>
  );
}
