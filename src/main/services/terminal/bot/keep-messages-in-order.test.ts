import { expect, test } from "vitest";
import { keepMessagesInOrder } from "./keep-messages-in-order.ts";

test("a message waits for those before it in its chat, even for one that fails", async () => {
  const arrived: string[] = [];
  const network = Promise.withResolvers<void>();
  const dispatch = keepMessagesInOrder(async (action) => {
    if (!("text" in action)) return;
    if (action.text === "long") await network.promise;
    arrived.push(action.text ?? "");
  });
  const send = (chatId: string, text: string) => dispatch({ kind: "sendText", chatId, text });
  const long = send("1", "long");
  const next = send("1", "next");
  await send("2", "elsewhere");
  await dispatch({ kind: "answerCallback", callbackId: "pressed", text: "at once" });
  expect(arrived).toEqual(["elsewhere", "at once"]);

  network.reject(new Error("refused"));
  await expect(long).rejects.toThrow("refused");
  await next;
  expect(arrived.slice(2)).toEqual(["next"]);
});
