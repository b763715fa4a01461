import { expect, it } from "vitest";
import { InboxSlotGate } from "./inbox-slot-gate.ts";

it("lets one after the other through, also when one fails", async () => {
  const gate = new InboxSlotGate(0);
  const order: string[] = [];
  const first = Promise.withResolvers<void>();
  const runs = [
    gate.run(() => first.promise),
    gate.run(async () => void order.push("second")),
    gate.run(async () => void order.push("third")),
  ];
  await Promise.resolve();
  expect([gate.availableSlots, order]).toEqual([0, []]);
  first.reject(new Error("No such file"));
  expect((await Promise.allSettled(runs)).map(({ status }) => status)).toEqual([
    "rejected",
    "fulfilled",
    "fulfilled",
  ]);
  expect([gate.availableSlots, order]).toEqual([1, ["second", "third"]]);
});

it("lets nobody wait longer than he wants", async () => {
  const gate = new InboxSlotGate(1);
  await gate.acquire();
  const impatience = new AbortController();
  const impatient = gate.acquire(impatience.signal);
  const patient = gate.acquire();
  impatience.abort(new Error("Switched off"));
  await expect(impatient).rejects.toThrow("Switched off");
  gate.release();
  await patient;
  gate.release();
  expect(gate.availableSlots).toBe(1);
});
