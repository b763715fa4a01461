/*
 * Tests the container through the one instance that the whole process shares, so bindings and
 * declared dependencies are cleared before each test. Clock counts its constructions, which shows
 * when an instance is made. Diary keeps its constructor arguments, which shows what was passed in
 * and in what order.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { DependencyResolutionError } from "./dependency-resolution-error.ts";
import { DIContainer, Injectable } from "./di-container.ts";
import { ServiceToken } from "./service-token.ts";

const container = DIContainer.getInstance();
const CLOCK = new ServiceToken<Clock>("clock");
const DIARY = new ServiceToken<Diary>("diary");

class Clock {
  static made = 0;
  constructor() {
    Clock.made += 1;
  }
}

class Diary {
  readonly received: unknown[];
  constructor(...received: unknown[]) {
    this.received = received;
  }
}

beforeEach(() => {
  container.reset();
  Clock.made = 0;
});

describe("DIContainer", () => {
  it("makes a singleton once, at its first resolve, and anything else anew each time", () => {
    container.bind(CLOCK, Clock, { type: "singleton" });
    expect(Clock.made).toBe(0);
    expect(container.resolve(CLOCK)).toBe(container.resolve(CLOCK));
    expect(Clock.made).toBe(1);

    // Rebinding also drops the shared clock made above.
    container.rebind(CLOCK, Clock, { type: "transient" });
    expect(container.resolve(CLOCK)).not.toBe(container.resolve(CLOCK));
  });

  it("gives a ready object itself, whatever the lifetime", () => {
    const clock = new Clock();
    // Only classes are constructed, so the lifetime has no effect on an object.
    container.bind(CLOCK, clock, { type: "transient" });
    expect(container.resolve(CLOCK)).toBe(clock);
  });

  it("passes a class its dependencies in their declared order, until a reset", () => {
    const text = new ServiceToken<string>("text");
    Injectable(text, CLOCK)(Diary);
    container.bind(text, "first", { type: "singleton" });
    container.bind(CLOCK, Clock, { type: "singleton" });
    container.bind(DIARY, Diary, { type: "singleton" });
    expect(container.resolve(DIARY).received).toEqual(["first", container.resolve(CLOCK)]);

    container.reset();
    expect(container.hasBinding(DIARY)).toBe(false);
    container.bind(DIARY, Diary, { type: "singleton" });
    // The reset has also forgotten the declared dependencies, so the constructor gets no
    // arguments.
    expect(container.resolve(DIARY).received).toEqual([]);
  });

  it("names the missing dependency and tries again at the next resolve", () => {
    Injectable(CLOCK)(Diary);
    container.bind(DIARY, Diary, { type: "singleton" });
    expect(() => container.resolve(DIARY)).toThrow(DependencyResolutionError);
    // The failed attempt has stored no instance, so the second one runs the whole way again. The
    // message names the clock, which is missing, and not the diary that was asked for.
    expect(() => container.resolve(DIARY)).toThrow(`No binding found for token: ${CLOCK}`);
    container.bind(CLOCK, Clock, { type: "singleton" });
    expect(container.resolve(DIARY).received).toHaveLength(1);
  });

  it("replaces a binding only by rebind or after its removal", () => {
    const first = new Clock();
    const second = new Clock();
    const third = new Clock();
    container.bind(CLOCK, first, { type: "singleton" });
    expect(() => container.bind(CLOCK, second, { type: "singleton" })).toThrow(
      /^Binding already exists for token: .*clock/,
    );
    // The refused bind has left the first binding untouched.
    expect(container.resolve(CLOCK)).toBe(first);

    container.rebind(CLOCK, second, { type: "singleton" });
    expect(container.resolve(CLOCK)).toBe(second);

    container.removeBinding(CLOCK);
    // Removing a token that is no longer bound does nothing.
    container.removeBinding(CLOCK);
    container.bind(CLOCK, third, { type: "singleton" });
    expect(container.resolve(CLOCK)).toBe(third);
  });
});
