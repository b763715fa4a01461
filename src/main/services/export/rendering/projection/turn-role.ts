import { readSpeaker, speakerCalled } from "../../../../../../shared/reading/speaker.ts";
import { type SpeakerLines, writeSpeaker } from "../../../../../../shared/reading/write-speaker.ts";
import { recordOf } from "../../../../../../shared/values.ts";
import { EntityType } from "../../../../features/import-v2/shared/vocabulary/entity-type.ts";
import type { ExportedTree } from "../exported-tree.ts";
import { timeOfTurn } from "../time-of.ts";
import { firstText, type ProjectionRootMetadata } from "./projection-metadata.ts";

const UNKNOWN_SPEAKER = "Unknown";

/** As the window has it. */
const OWNER = "You";

const LABELS: ReadonlyMap<string, string> = new Map([
  ["human", "User"],
  ["user", "User"],
  ["assistant", "Assistant"],
  ["tool", "Tool"],
  ["system", "System"],
  ["group", "Group"],
  ["direct", "Direct Message"],
  ["broadcast", "Broadcast"],
]);

/** What stands around the words of a turn. The name is "Unknown" when nobody knows it. */
export function writeTurn(turn: ProjectionRootMetadata, answered?: ExportedTree["answered"]): SpeakerLines {
  const speaker = readSpeaker(turn.raw) ?? speakerCalled("");
  return writeSpeaker(
    { ...speaker, side: "other", name: findName(turn) ?? UNKNOWN_SPEAKER },
    {
      owner: OWNER,
      times: [timeOfTurn(turn) ?? ""],
      answered: speaker.answers ? answered?.find(speaker.answers) : undefined,
    },
  );
}

/** Neither its speaker nor what part it has in the conversation is known. */
export const isOfUnknownRole = (turn: ProjectionRootMetadata): boolean => findName(turn) === undefined;

function findName(turn: ProjectionRootMetadata): string | undefined {
  const { processedData, raw, entityType } = turn;
  const properties = recordOf(recordOf(raw?.entity).properties);
  // Among people, nobody is a user.
  if (processedData.isFromMe === true || properties.is_from_me === true) return OWNER;
  const speaker = readSpeaker(raw);
  const name =
    firstText(properties.sender_name, processedData.speaker) ??
    // Of people in no address book, the source knows a number or an address.
    (speaker?.side === "other" ? firstText(speaker.name) : undefined);
  if (name !== undefined) return name.trim().replace(/\s+/g, " ");
  if (entityType === EntityType.Message && speaker?.side === "other") return UNKNOWN_SPEAKER;
  const role = speaker?.side === "self" ? "user" : inferTurnRole(turn);
  return role === undefined ? undefined : roleLabel(role);
}

function inferTurnRole({ shape, processedData }: ProjectionRootMetadata): string | undefined {
  const [view, part, kind, role] = shape;
  if (view === "chat" && part === "turn" && kind === "message" && role) return role;
  return firstText(processedData.author_role, processedData.role);
}

export function roleLabel(role: string): string {
  return (
    LABELS.get(role.toLowerCase()) ??
    role.replace(/\s+/g, " ").replace(/^\p{Ll}/u, (letter) => letter.toUpperCase())
  );
}
