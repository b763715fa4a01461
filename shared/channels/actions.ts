/** What live trace views see of actions, in `eventType` of the bus events "system:action". */
export const ActionEventType = {
  REGISTERED: "action:registered",
  DEREGISTERED: "action:deregistered",
  DOMAIN_DEREGISTERED: "action:domain-deregistered",
  COMPLETED: "action:completed",
  FAILED: "action:failed",
} as const;

export type ActionEventType = (typeof ActionEventType)[keyof typeof ActionEventType];

export const ActionRegistryIpcChannel = {
  /** Runs one of the actions that are open to the window: an `ActionRequest`, answered by an `ActionAnswer`. */
  INVOKE: "action:registry:invoke",
  /** All that agents can do in the application: the `OfferedTool`s. */
  LIST_TOOLS: "action:registry:list-tools",
  /** A message with the `requestId` of an action that the window doesn't wait for any more. */
  CANCEL: "action:registry:cancel",
} as const;
