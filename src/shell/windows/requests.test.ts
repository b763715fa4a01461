/*
 * Exercises Requests on its own: handlers that answer requests, the wait for handlers still to
 * come, and the delivery of messages to listeners.
 */
import { expect, it, vi } from "vitest";
import type { RequestEvent } from "../api/request-hub.ts";
import { Requests } from "./requests.ts";

/**
 * Can be empty, since Requests only passes it on.
 */
const event = {} as RequestEvent;

it("A channel has one handler at a time", async () => {
  const requests = new Requests();
  requests.handle("vault:list", () => ["home"]);
  // The refused handler must leave the first one in place, so the answer is still "home".
  expect(() => requests.handle("vault:list", () => [])).toThrow('handler for the channel "vault:list"');
  expect(await requests.answer(event, "vault:list", [])).toEqual(["home"]);
  requests.removeHandler("vault:list");
  await expect(requests.answer(event, "vault:list", [])).rejects.toThrow("no handler");
});

it("A request for a service that is still starting waits for it", async () => {
  const requests = new Requests();
  const { promise: started, resolve: onStarted } = Promise.withResolvers<void>();
  requests.expectHandlers(started);
  // Both requests come before there is any handler, so both have to wait.
  const answers = Promise.allSettled([
    requests.answer(event, "project:list", []),
    requests.answer(event, "project:unknown", []),
  ]);
  requests.handle("project:list", () => ["garden"]);
  // The handler must be there by now, as a waiting request looks for it just once more.
  onStarted();
  expect(await answers).toMatchObject([{ value: ["garden"] }, { status: "rejected" }]);
});

it("Every listener hears a message, whatever the others do; some hear only one", () => {
  const logger = { ...console, error: vi.fn() };
  const requests = new Requests(logger);
  const always = vi.fn();
  const once = vi.fn();
  const removed = vi.fn();
  requests.once("note", once);
  // Subscribed before the next listener, so a failure that ended the delivery would show there.
  requests.on("note", () => {
    throw new Error("broken");
  });
  requests.on("note", always);
  requests.on("note", removed);
  requests.removeListener("note", removed);
  requests.deliver(event, "note", ["first"]);
  requests.deliver(event, "note", ["second"]);
  expect(once.mock.calls).toEqual([[event, "first"]]);
  expect(always.mock.calls).toEqual([
    [event, "first"],
    [event, "second"],
  ]);
  expect(removed).not.toHaveBeenCalled();
  // The throwing listener stays subscribed and fails once for each of the two messages.
  expect(logger.error).toHaveBeenCalledTimes(2);
});
