import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import type { ResolveRequest } from "./resolve-result.ts";

/*
 * Users and agents may ask for the files behind blocks. What keeps them in bounds was made for these two: an agent is
 * held to the datastores of its context and conversation and gets nothing without a receipt; a user is trusted with
 * the whole vault. Neither fits a plugin, whose rights are paths, or the application itself, which has no limits. Who
 * wants to admit one of them has to decide first what bounds it.
 */

export class UnsupportedResolveActorContextError extends Error {
  override readonly name = "UnsupportedResolveActorContextError";
  readonly contextType: string;

  constructor(contextType: string) {
    super(
      `block.resolveFile does not admit ExecutionContext.type='${contextType}'. Only 'agent' and 'user' contexts are supported. Plugin and app callers must be reviewed against the resolve-service threat model before being admitted; see context-actor-mapper module documentation.`,
    );
    this.contextType = contextType;
  }
}

export function admitResolveActor({ type }: Pick<ExecutionContext, "type">): ResolveRequest["actor"] {
  if (type === "agent" || type === "user") return type;
  throw new UnsupportedResolveActorContextError(type);
}
