import type { Display, ShellDisplays } from "../api/shell.ts";
import type { Bounds } from "../api/window.ts";
import type { HelperExtension } from "../browser/helper-extension.ts";

/** The connected displays, as the browser last reported them. */
export class Displays implements ShellDisplays {
  readonly #helper: HelperExtension;
  #primaryFirst: readonly Display[] = [];

  private constructor(helper: HelperExtension) {
    this.#helper = helper;
  }

  static async watch(helper: HelperExtension): Promise<Displays> {
    const displays = new Displays(helper);
    await displays.#refresh();
    helper.on("system.display.onDisplayChanged", () => void displays.#refresh().catch(() => {}));
    return displays;
  }

  primary(): Display {
    return this.#primaryFirst[0]!;
  }

  all(): readonly Display[] {
    return this.#primaryFirst;
  }

  nearest(bounds: Bounds): Display {
    return nearestDisplay(bounds, this.#primaryFirst)!;
  }

  async #refresh(): Promise<void> {
    const found = await readDisplays(this.#helper);
    // While displays are being switched there may be none for a moment.
    if (found.length > 0) this.#primaryFirst = found;
  }
}

/** The primary display comes first. */
export async function readDisplays(helper: HelperExtension): Promise<Display[]> {
  const displays = await helper.call((chrome) => chrome.system.display.getInfo());
  return displays
    .sort((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
    .map(({ id, workArea: { left, top, width, height } }) => ({
      id,
      workArea: { x: left, y: top, width, height },
    }));
}

/** The display that shows most of the bounds or, when none shows any, the one closest to them. */
export function nearestDisplay(bounds: Bounds, displays: readonly Display[]): Display | undefined {
  const distances = displays.map(({ workArea }) => {
    const gapX = gapBetween(bounds.x, bounds.width, workArea.x, workArea.width);
    const gapY = gapBetween(bounds.y, bounds.height, workArea.y, workArea.height);
    return gapX < 0 && gapY < 0 ? -gapX * gapY : Math.hypot(Math.max(gapX, 0), Math.max(gapY, 0));
  });
  return displays[distances.indexOf(Math.min(...distances))];
}

/** Negative when the two stretches overlap: then it is how much they share. */
function gapBetween(start: number, length: number, otherStart: number, otherLength: number): number {
  return Math.max(start, otherStart) - Math.min(start + length, otherStart + otherLength);
}
