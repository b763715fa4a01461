/*
 * Turns a recorded change into a row for the timeline: what was changed, by whom, and where a
 * click leads. describeChange puts the row together from helpers that each settle one part and
 * keep no state. The names of scheduled tasks aren't part of a change, so the caller passes them
 * in. Where a name or a place is missing, a general wording or no link takes its place.
 */
import { Bot, type LucideIcon, Plug } from "lucide-react";
import type { AgentChange, ChangedKind, ChangedThing } from "../../../../shared/agent/agent-change.ts";
import { nameSource } from "../../../../shared/reading/name-source.ts";
import { showHidden } from "../../../../shared/show-hidden.ts";
import { tellAgentName } from "../agents/tell-agent-name.ts";
import { formatCount } from "../formats/numbers.ts";
import { placeOfAbout, placeOfBlock } from "../reading/place-of-block.ts";
import { hrefTo } from "../routing/route.ts";
import type { Happening } from "./timeline.tsx";

const NAMELESS: Readonly<Record<ChangedKind, string>> = {
  source: "A source",
  project: "A project",
  collection: "A collection",
  entry: "An entry",
  fact: "Something to remember",
  conversation: "A conversation",
  vault: "A vault",
  file: "A file",
  schedule: "A schedule",
};

/** Something that an agent or a program outside has changed, and where one can change it back. */
export function describeChange(change: AgentChange, scheduledNames: ReadonlyMap<string, string>): Happening {
  const { id, time, deed = "Changed", thing, thread, formerName, isFromOutside } = change;
  // Undefined where there is nothing to open; the key is then left out of the result.
  const href = findPlace(change);
  return {
    key: `change ${id}`,
    time,
    icon: iconOf(isFromOutside),
    subject: thing ? nameThing(thing, scheduledNames) : "Kestrune",
    text: `${deed} by ${nameActor(change)}${formerName ? `. It was “${showHidden(formerName)}”` : ""}`,
    ...(href && { href }),
    ...(thread && {
      origin: {
        label: thread.title ? `Asked for in “${showHidden(thread.title)}”` : "Asked for in a conversation",
        href: hrefTo(`/ask/${thread.id}`),
      },
    }),
  };
}

const iconOf = (isFromOutside: boolean): LucideIcon => (isFromOutside ? Plug : Bot);

function nameActor({ actorName, isFromOutside }: AgentChange): string {
  // A program outside is quoted by its own name, while an assistant's name goes through
  // tellAgentName. An empty name counts as none and gets the general wording below.
  if (actorName) return isFromOutside ? `“${showHidden(actorName)}”` : tellAgentName(actorName);
  return isFromOutside ? "an AI program" : "an assistant";
}

function nameThing({ kind, id, name, count = 1 }: ChangedThing, scheduled: ReadonlyMap<string, string>) {
  // For a schedule the name in the map wins over the one stored with the change, which serves when
  // the map has no such id. If both are missing or empty, NAMELESS supplies the wording.
  const known = (kind === "schedule" && id && scheduled.get(id)) || name;
  const called = known ? showHidden(kind === "source" ? nameSource(known) : known) : NAMELESS[kind];
  // The named thing is itself part of the count: 3 with the name “Dear Ada” gives “Dear Ada and 2
  // more”.
  return count > 1 ? `${called} and ${formatCount(count - 1)} more` : called;
}

function findPlace({ actionId, thing, thread }: AgentChange): string | undefined {
  if (!thing) return actionId === "terminal.startBot" ? hrefTo("/settings/connections") : undefined;
  const { kind, id, datastoreId, rootId } = thing;
  // Comes before the check of the id, because all schedules share one page and need no id to be
  // linked.
  if (kind === "schedule") return hrefTo("/settings/schedules");
  if (id === undefined) return undefined;
  switch (kind) {
    case "source":
      return placeOfAbout(id);
    case "project":
      return hrefTo(`/projects/${id}${actionId === "project.addScopeRule" ? "/sources" : ""}`);
    case "collection":
      return hrefTo(`/collections/${id}`);
    case "entry":
      // An entry's id is text here and a number there. One with an id must also carry its
      // datastoreId, which is asserted and not checked.
      return placeOfBlock({ _id: Number(id), rootId: rootId ?? null, datastoreId: datastoreId! });
    case "fact":
      return hrefTo("/settings/assistant");
    case "conversation":
      return hrefTo(`/ask/${id}`);
    case "vault":
      return hrefTo("/vaults");
    // Files are shown beside their conversation.
    case "file":
      return hrefTo(thread ? `/ask/${thread.id}` : `/projects/${id}/assistant`);
  }
}
