/*
 * Checks how the bus chooses the receivers of an event and how it isolates them from one another.
 * Each test builds a bus of its own, so no subscription carries over; only the event is shared.
 */
import { expect, it, vi } from "vitest";
import { createBusEvent } from "./bus-event.ts";
import { CentralEventBus } from "./central-event-bus.ts";

const event = createBusEvent({ type: "garden:watered", category: "SYSTEM", severity: "info", data: {} });

function router(routerName: string, wants: boolean) {
  return { routerName, shouldRoute: () => wants, route: vi.fn(), destroy() {} };
}

it("hands an event to the subscribers of its type and to the routers that want it", () => {
  const bus = new CentralEventBus();
  const ofType = vi.fn();
  const ofOther = vi.fn();
  const ofEvery = vi.fn();
  const willing = router("Willing", true);
  const unwilling = router("Unwilling", false);
  bus.subscribe("garden:watered", ofType);
  bus.subscribe("garden:mown", ofOther);
  bus.subscribe(ofEvery);
  bus.attachRouter(willing);
  bus.attachRouter(unwilling);

  bus.publish(event);
  expect(ofType).toHaveBeenCalledExactlyOnceWith(event);
  expect(ofEvery).toHaveBeenCalledExactlyOnceWith(event);
  expect(willing.route).toHaveBeenCalledExactlyOnceWith(event);
  expect(ofOther).not.toHaveBeenCalled();
  expect(unwilling.route).not.toHaveBeenCalled();
});

it("ends one subscription without touching the others, even of the same handler", () => {
  const bus = new CentralEventBus();
  const handler = vi.fn();
  const unsubscribe = bus.subscribe("garden:watered", handler);
  bus.subscribe("garden:watered", handler);
  unsubscribe();
  // The repeated call must not remove the second subscription, although both hold the same
  // handler.
  unsubscribe();
  bus.publish(event);
  expect(handler).toHaveBeenCalledOnce();
});

it("spares a subscriber that another one has just unsubscribed", () => {
  const bus = new CentralEventBus();
  const late = vi.fn();
  // The name is declared one statement later, which works because the handler runs only on
  // publish. Being subscribed first, it also runs before the one it removes.
  bus.subscribe("garden:watered", () => unsubscribeLate());
  const unsubscribeLate = bus.subscribe("garden:watered", late);
  bus.publish(event);
  expect(late).not.toHaveBeenCalled();
});

it("keeps a failing consumer from the publisher and from the other consumers", async () => {
  const bus = new CentralEventBus();
  const healthy = vi.fn();
  bus.subscribe("garden:watered", () => {
    throw new Error("at once");
  });
  // A rejected promise escapes a try block, so this covers the other way of failing.
  bus.subscribe("garden:watered", async () => {
    throw new Error("later");
  });
  bus.subscribe("garden:watered", healthy);
  expect(() => bus.publish(event)).not.toThrow();
  expect(healthy).toHaveBeenCalledOnce();
});
