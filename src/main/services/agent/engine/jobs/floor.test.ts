/*
 * Tries the order in which the floor goes back to speakers that have yielded it, and what closing
 * it does. As there is a single place, the speakers' places show who is next.
 */
import { setImmediate } from "node:timers/promises";
import { expect, it, vi } from "vitest";
import { Floor, type Speaker } from "./floor.ts";

function openFloor() {
  const floor = new Floor(1);
  floor.open();
  /** One that asks a person. */
  const enterAsking = () => {
    const speaker = floor.enter();
    speaker.yield();
    return speaker;
  };
  return { floor, enterAsking };
}

const placesOf = (...speakers: readonly Speaker[]) => speakers.map(({ place }) => place);

it("goes back to those who have their answers, one after the other", async () => {
  const { floor, enterAsking } = openFloor();
  const first = enterAsking();
  const second = enterAsking();
  const third = enterAsking();
  const running = floor.enter();
  // Nobody gets the floor yet, as running has the only place. The claims line up as first, second,
  // third.
  for (const speaker of [first, second, third]) speaker.claim();
  // Another question of the same answer.
  first.yield();
  running.leave();
  await second.whenHeld();
  expect(placesOf(first, second, third)).toEqual(["yielded", "holds", "claims"]);
  // Goes behind third, whose claim is older, so third is next when second yields.
  first.claim();
  second.yield();
  await third.whenHeld();
  expect(floor.isFree).toBe(false);
  third.leave();
  // A question can outlast its run.
  third.yield();
  third.claim();
  await first.whenHeld();
  expect(placesOf(first, second, third)).toEqual(["holds", "yielded", "left"]);
});

it("goes back to nobody while the application ends, and whoever holds it calls no model any more", async () => {
  const { floor, enterAsking } = openFloor();
  const speaker = enterAsking();
  const goOn = vi.fn();
  const holder = floor.enter();
  floor.close();
  void holder.whenHeld().then(goOn);
  holder.leave();
  speaker.claim();
  // Pending promise callbacks run before this resolves, so goOn would have been called by now.
  await setImmediate();
  expect([speaker.place, floor.isFree]).toEqual(["claims", true]);
  expect(goOn).not.toHaveBeenCalled();
});
