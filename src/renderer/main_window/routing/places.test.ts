import { beforeEach, expect, it, vi } from "vitest";
import { forgetAddresses, forgetSearchedWords } from "./kept-addresses.ts";
import { enterVault, followPlaces, isAsLeft, leaveVault, returnTo } from "./places.ts";
import { goTo } from "./route.ts";

interface Step {
  readonly key: string;
  address: string;
  state: object | null;
}

/** As much of a browser's window as addresses need. */
const browser = vi.hoisted(() => {
  const steps: Step[] = [{ key: "0", address: "", state: null }];
  let here = 0;
  const window = Object.assign(new EventTarget(), {
    kestrune: { on: () => () => {} },
    location: {
      get hash() {
        return steps[here]!.address;
      },
      set hash(address: string) {
        here += 1;
        steps.splice(here, Number.POSITIVE_INFINITY, { key: `${Math.random()}`, address, state: null });
        queueMicrotask(() => window.dispatchEvent(new Event("hashchange")));
      },
    },
    history: {
      get state() {
        return steps[here]!.state;
      },
      replaceState(state: object, _title: string, address = steps[here]!.address) {
        Object.assign(steps[here]!, { state, address });
      },
    },
    navigation: {
      get currentEntry() {
        return steps[here]!;
      },
    },
  });
  const goBack = (count: number) => {
    here -= count;
    window.dispatchEvent(new Event("hashchange"));
  };
  const kept = Object.create({
    getItem: (name: string) => kept[name] ?? null,
    setItem: (name: string, value: string) => {
      kept[name] = value;
    },
    removeItem: (name: string) => delete kept[name],
  });
  Object.assign(globalThis, { window, localStorage: kept, HashChangeEvent: Event });
  return { window, goBack };
});
const { window } = browser;

const go = async (step: () => void): Promise<string> => {
  step();
  await Promise.resolve();
  return window.location.hash;
};

followPlaces();

beforeEach(async () => {
  forgetAddresses(() => true);
  await go(() => goTo("/"));
  enterVault("mine");
});

it("leads back to what was open, and from there to the beginning", async () => {
  await go(() => goTo("/browse/7/12", { filter: "tide", at: 15 }));
  expect(isAsLeft()).toBe(false);
  await go(() => goTo("/ask/t1"));
  expect(await go(() => returnTo("/browse/7"))).toBe("#/browse/7/12?filter=tide&at=15");
  expect(isAsLeft()).toBe(true);
  expect(await go(() => returnTo("/browse/7"))).toBe("#/browse/7");
  expect(await go(() => returnTo("/ask"))).toBe("#/ask/t1");
  expect(await go(() => returnTo("/browse/8"))).toBe("#/browse/8");
});

it("keeps to each vault what was open in it", async () => {
  await go(() => goTo("/ask/of-mine"));
  leaveVault();
  expect(window.location.hash).toBe("#/ask");
  enterVault("other");
  expect(window.location.hash).toBe("#/ask");
  await go(() => goTo("/ask/of-other"));
  leaveVault();
  enterVault("mine");
  expect(window.location.hash).toBe("#/ask/of-mine");

  // The step before belongs to the other vault.
  await go(() => goTo("/activity"));
  leaveVault();
  enterVault("other");
  browser.goBack(1);
  expect(window.location.hash).toBe("#/ask/of-other");
});

it("follows a link into another vault", async () => {
  await go(() => goTo("/ask/of-mine"));
  leaveVault();
  await go(() => goTo("/browse/3"));
  enterVault("other");
  expect(window.location.hash).toBe("#/browse/3");
});

it("keeps no words of a search that somebody has removed", async () => {
  await go(() => goTo("/search", { q: "Tide table " }));
  await go(() => goTo("/browse/7/12", { at: 15, q: "tide table" }));
  await go(() => goTo("/browse/8/13", { q: "lunch" }));
  forgetSearchedWords("mine", "tide table");
  const left = [];
  for (const place of ["/search", "/browse/7", "/browse/8"]) left.push(await go(() => returnTo(place)));
  expect(left).toEqual(["#/search", "#/browse/7", "#/browse/8/13?q=lunch"]);
});
