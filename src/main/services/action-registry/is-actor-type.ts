import {
  type ActorType,
  ExecutionContextStateSchema,
} from "../../database/context/execution-context-state.ts";

const ACTOR_TYPES: readonly string[] = ExecutionContextStateSchema.shape.type.options;

/** A context of an unknown kind gets no rights and no records under another kind's name. */
export function isActorType(type: string): type is ActorType {
  return ACTOR_TYPES.includes(type);
}
