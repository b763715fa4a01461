import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import type { Shape } from "../../shared/vocabulary/shapes.ts";
import { ChatShapes } from "../../shared/vocabulary/shapes.ts";

/** What a block is about, for the graph and for reports. */
export interface BlockEntity {
  readonly type: EntityType;
  readonly subtype: string;
  readonly variant?: string;
  readonly properties: Readonly<Record<string, unknown>>;
}

/** Who speaks. A "lifecycle" turn is an event of the program that ran the conversation. */
export type TurnRole = "user" | "assistant" | "system" | "tool" | "lifecycle";

/** What a turn is made of, where its source tells the parts apart. */
export type TurnPartType = "text" | "thinking" | "tool_use" | "tool_result" | "attachment" | "lifecycle";

/** How the root block of a conversation with an AI describes itself, whatever program it was held in. */
export function describeConversation(
  properties: BlockEntity["properties"] & { readonly platform: string },
  variant?: string,
): { entity: BlockEntity; shape: Shape } {
  return {
    entity: {
      type: EntityType.Conversation,
      subtype: "ai-dialogue",
      ...(variant !== undefined && { variant }),
      properties,
    },
    shape: ChatShapes.container.conversation(),
  };
}
