import { isRecord } from "../../../../libs/parse-record.ts";
import { firstText, type ProjectionRootMetadata } from "./projection-metadata.ts";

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

/** Who speaks in a turn: by name where people talk with each other. */
export function inferTurnRole({ shape, processedData, raw }: ProjectionRootMetadata): string | undefined {
  const entity = isRecord(raw?.entity) ? raw.entity : {};
  const properties = isRecord(entity.properties) ? entity.properties : {};
  const speaker = firstText(properties.sender_name, processedData.speaker);
  if (speaker !== undefined) return speaker;
  if (processedData.isFromMe === true) return "user";
  const [view, part, kind, role] = shape;
  if (view === "chat" && part === "turn" && kind === "message" && role) return role;
  return firstText(processedData.author_role, processedData.role);
}

export function roleLabel(role: string | undefined): string {
  if (role === undefined) return "Unknown";
  return (
    LABELS.get(role.toLowerCase()) ??
    role.replace(/\s+/g, " ").replace(/^\p{Ll}/u, (letter) => letter.toUpperCase())
  );
}
