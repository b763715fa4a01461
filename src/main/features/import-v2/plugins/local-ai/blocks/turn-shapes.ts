import { ChatShapes, type Shape } from "../../../shared/vocabulary/shapes.ts";
import type { TurnPartType, TurnRole } from "../../ai-conversations/conversation-vocabulary.ts";
import type { LocalAiTurn, LocalAiTurnPart } from "../turn-records.ts";

const { message } = ChatShapes.turn;
const UNNAMED_TOOL = "tool";

/** What a program says of itself has the shape of a system's message. */
export function shapeForLocalAiTurnRole(role: TurnRole, variants: readonly string[] = []): Shape {
  return message[role === "lifecycle" ? "system" : role](variants);
}

export function shapeForLocalAiTurnPart(role: TurnRole, { type, toolName }: LocalAiTurnPart): Shape {
  switch (type) {
    case "thinking":
      return message.assistant(["thinking"]);
    case "tool_use":
    case "tool_result":
      return message.tool([toolName || UNNAMED_TOOL]);
    case "attachment":
      return message[role === "user" ? "user" : "assistant"](["attachment"]);
    case "lifecycle":
      return message.system();
    case "text":
      return shapeOfText(role, "text", toolName);
  }
}

export function shapeForTextChild(turn: LocalAiTurn, part: LocalAiTurnPart, isCode: boolean): Shape {
  return shapeOfText(turn.role, isCode ? "code" : "text", part.toolName || turn.toolName);
}

export function localAiBlockTypeForPart(type: TurnPartType): string {
  return type === "text" ? "turn_text" : type;
}

function shapeOfText(role: TurnRole, kind: "text" | "code", toolName: string | undefined): Shape {
  if (role === "user" || role === "assistant") return message[role]([kind]);
  return role === "tool" ? message.tool([toolName || UNNAMED_TOOL]) : message.system();
}
