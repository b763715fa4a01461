import type { OutboundDispatcher } from "./outbound-action.ts";

/**
 * Has the messages of a chat arrive in the order in which they were dispatched. Else, where one waits for the network or
 * has many pieces, others would get ahead of it or in between.
 */
export function keepMessagesInOrder(dispatch: OutboundDispatcher): OutboundDispatcher {
  const lastOfChat = new Map<string, Promise<void>>();
  return (action) => {
    if (!("chatId" in action) || action.kind === "typing") return dispatch(action);
    const { chatId } = action;
    const sent = (lastOfChat.get(chatId) ?? Promise.resolve()).then(() => dispatch(action));
    const forget = () => {
      if (lastOfChat.get(chatId) === ended) lastOfChat.delete(chatId);
    };
    const ended = sent.then(forget, forget);
    lastOfChat.set(chatId, ended);
    return sent;
  };
}
