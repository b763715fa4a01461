/*
 * Shows what useBegun found as one list of rows that look alike, though they stand for four kinds
 * of things. Row turns each kind into a link back to its place, and keyOf gives it a key that is
 * unique over all kinds. The order is that of the query; nothing is sorted here. DashboardScreen
 * also shows this tile above the notice of an empty vault, as questions and drafts need no
 * sources.
 */
import { FolderKanban, MessagesSquare, PencilLine } from "lucide-react";
import { readCalendarEvent } from "../../../../shared/calendar/calendar-event.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { EntryLines } from "../reading/entry-lines.tsx";
import { entryMenu } from "../reading/entry-menu.ts";
import { EntrySummary } from "../reading/entry-summary.tsx";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { hrefTo } from "../routing/route.ts";
import { FittingList } from "./fitting-list.tsx";
import { type Begun, useBegun } from "./go-on.ts";
import { Tile, TileLink } from "./tile.tsx";

/** Where one was last, so that one click leads back. */
export function GoOnTile() {
  const begun = useBegun();
  return (
    <Tile title="Go on" query={begun}>
      <FittingList
        items={begun.data}
        rowPx={48}
        keyOf={keyOf}
        empty="What you read, ask and write is here to go on with."
      >
        {(one) => <Row of={one} />}
      </FittingList>
    </Tile>
  );
}

function Row({ of: begun }: { readonly of: Begun }) {
  // The kind decides which fields exist, so each case reads only its own. Entries and
  // conversations also have a menu; documents and drafts have just the link.
  switch (begun.kind) {
    // An entry with a calendar event in its metadata passes the event's start as its time. For
    // others `time` is undefined.
    case "entry":
      return (
        <TileLink href={placeOfBlock(begun.entry)} menu={() => entryMenu(begun.entry)}>
          <EntrySummary
            entry={begun.entry}
            hasSource
            time={readCalendarEvent(begun.entry.metadata)?.start?.getTime()}
          />
        </TileLink>
      );
    case "conversation": {
      const { id, title, updated } = begun.thread;
      return (
        <TileLink href={hrefTo(`/ask/${id}`)} menu={() => menuOf("conversation", begun.thread)}>
          <EntryLines
            icon={<MessagesSquare aria-hidden className="size-4" />}
            title={title}
            text=""
            source="Conversation"
            time={updated}
          />
        </TileLink>
      );
    }
    // The link leads to the project and names the document as a parameter, so it opens within its
    // project.
    case "document": {
      const { projectId, projectName, documentId, documentName, text, editedTime } = begun.document;
      return (
        <TileLink href={hrefTo(`/projects/${projectId}`, { document: documentId })}>
          <EntryLines
            icon={<FolderKanban aria-hidden className="size-4" />}
            title={`${projectName} · ${documentName}`}
            text={text}
            source="Project"
            time={editedTime}
          />
        </TileLink>
      );
    }
    // Leads to the conversation in which the draft was written, or to a new one if it has none. A
    // draft carries no time of its own, so none is shown.
    case "draft":
      return (
        <TileLink href={hrefTo(begun.thread ? `/ask/${begun.thread.id}` : "/ask")}>
          <EntryLines
            icon={<PencilLine aria-hidden className="size-4" />}
            title={begun.thread?.title ?? "New conversation"}
            from="Not sent yet"
            text={begun.text}
            time={undefined}
          />
        </TileLink>
      );
  }
}

/**
 * The kind comes first because ids of different kinds may be equal: entry 7 and document 7 must
 * not share a key.
 */
function keyOf(begun: Begun): string {
  switch (begun.kind) {
    case "entry":
      return `entry ${begun.entry._id}`;
    case "document":
      return `document ${begun.document.documentId}`;
    // Conversations and drafts. Only a draft can be without a thread, and listDrafts lets through
    // just the vault's own new one, so "draft new" stays unique.
    default:
      return `${begun.kind} ${begun.thread?.id ?? "new"}`;
  }
}
