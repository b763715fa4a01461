import { readSpeaker } from "../../../../../../shared/reading/speaker.ts";
import { recordOf } from "../../../../../../shared/values.ts";
import { firstText, type ProjectionRootMetadata } from "./projection-metadata.ts";

export const UNKNOWN_SPEAKER = "Unknown";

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

/** Who speaks in a turn, in the words that stand above it. Nothing when nobody knows. */
export function speakerLabel(turn: ProjectionRootMetadata): string | undefined {
  const { processedData, raw } = turn;
  const properties = recordOf(recordOf(raw?.entity).properties);
  // Among people, nobody is a user.
  if (processedData.isFromMe === true || properties.is_from_me === true) return OWNER;
  const speaker = readSpeaker(raw);
  const name =
    firstText(properties.sender_name, processedData.speaker) ??
    // Of people in no address book, the source knows a number or an address.
    (speaker?.side === "other" ? firstText(speaker.name) : undefined);
  if (name !== undefined) return name.trim().replace(/\s+/g, " ");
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
