/*
 * Works out where a window goes and how large it is, from the displays that the platform shell
 * reports at that moment. validateBounds joins the two ways: missing or empty bounds go to the
 * default calculation, others through the size limits and then the display check. Nothing is kept
 * between calls.
 */
import type { Display } from "../../shell/api/shell.ts";
import type { Bounds } from "../../shell/api/window.ts";
import { OTelLoggerFactory } from "../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../core/platform/platform-shell.ts";
import type { WindowState } from "./window-state.ts";

export interface WindowBoundsConstraints {
  readonly minWidth?: number;
  readonly minHeight?: number;
  readonly maxWidth?: number;
  readonly maxHeight?: number;
  /** Width divided by height. */
  readonly aspectRatio?: number;
  /** The share of a display's work area that default bounds take. */
  readonly defaultScalePercent?: number;
}

const DEFAULT_SCALE_PERCENT = 80;
const FALLBACK_BOUNDS: Bounds = { x: 100, y: 100, width: 1024, height: 768 };

const logger = OTelLoggerFactory.getLogger("kestrune.window.bounds");

export const WindowBoundsCalculator = {
  /** A share of the display's work area, in its middle. A display that is gone is replaced by the primary one. */
  calculateDefaultBounds(displayId?: string, scalePercent = DEFAULT_SCALE_PERCENT): Bounds {
    try {
      const { displays } = getPlatformShell();
      const { workArea } = displays.all().find(({ id }) => id === displayId) ?? displays.primary();
      const scale = scalePercent / 100;
      // A work area of 1920 by 1080 at 80 percent gives 1536 by 864, placed 192 from its left edge
      // and 108 from its top.
      const bounds = centre(workArea, {
        width: Math.floor(workArea.width * scale),
        height: Math.floor(workArea.height * scale),
      });
      // A work area without size, or a scale that is no number, fails this check and gets the
      // fixed fallback.
      if (isVisibleLength(bounds.width) && isVisibleLength(bounds.height)) return bounds;
      logger.error("[WindowBoundsCalculator] Invalid bounds calculated", {
        ...bounds,
        workArea,
        scalePercent,
      });
    } catch (error) {
      logger.error("[WindowBoundsCalculator] Error calculating default bounds", { error });
    }
    return FALLBACK_BOUNDS;
  },

  /** Fits the size into the limits and puts the window on a display that is there. */
  enforceConstraints(bounds: Bounds, constraints?: WindowBoundsConstraints): Bounds {
    // Without constraints even the display check is skipped; a caller that wants only that check
    // passes an empty object.
    if (!constraints) return bounds;
    return keepOnDisplay({ ...bounds, ...limitSize(bounds, constraints) });
  },

  validateBounds(bounds?: Bounds, constraints?: WindowBoundsConstraints): Bounds {
    if (!bounds || bounds.width <= 0 || bounds.height <= 0) {
      // Defaults are returned without going through the limits. An undefined scale lets the
      // parameter's own default of 80 apply.
      return WindowBoundsCalculator.calculateDefaultBounds(undefined, constraints?.defaultScalePercent);
    }
    return WindowBoundsCalculator.enforceConstraints(bounds, constraints);
  },

  isFirstTimeOpen(state?: WindowState): boolean {
    return state?.firstTime !== false;
  },
};

type Size = Pick<Bounds, "width" | "height">;

function isVisibleLength(length: number): boolean {
  return Number.isFinite(length) && length > 0;
}

function centre(workArea: Bounds, { width, height }: Size): Bounds {
  return {
    x: workArea.x + Math.floor((workArea.width - width) / 2),
    y: workArea.y + Math.floor((workArea.height - height) / 2),
    width,
    height,
  };
}

function limitSize(size: Size, constraints: WindowBoundsConstraints): Size {
  const { minWidth, maxWidth, minHeight, maxHeight, aspectRatio = 0 } = constraints;
  const width = limit(size.width, minWidth, maxWidth);
  // The ratio needs a height limit to take effect. Width 1000 with ratio 2 gives height 500, which
  // a minHeight of 600 then raises, so the limits win over the ratio.
  const followsRatio = aspectRatio > 0 && (minHeight !== undefined || maxHeight !== undefined);
  const height = followsRatio ? Math.floor(width / aspectRatio) : size.height;
  return { width, height: limit(height, minHeight, maxHeight) };
}

function limit(value: number, lowest = -Infinity, highest = Infinity): number {
  return Math.min(Math.max(value, lowest), highest);
}

function keepOnDisplay(bounds: Bounds): Bounds {
  const displays = getPlatformShell().displays.all();
  // Edges count as inside, so a centre on the border of two displays goes to the one listed first.
  const { workArea } = displays.find((display) => showsCentre(display, bounds)) ?? {};
  if (workArea) {
    return {
      ...bounds,
      x: Math.min(Math.max(bounds.x, workArea.x), workArea.x + workArea.width - bounds.width),
      y: Math.min(Math.max(bounds.y, workArea.y), workArea.y + workArea.height - bounds.height),
    };
  }
  // No display shows the centre, so the window moves to the middle of the first one; with no
  // display at all it stays as it is.
  return displays[0] ? centre(displays[0].workArea, bounds) : bounds;
}

function showsCentre({ workArea }: Display, { x, y, width, height }: Bounds): boolean {
  const centreX = x + width / 2;
  const centreY = y + height / 2;
  return (
    centreX >= workArea.x &&
    centreX <= workArea.x + workArea.width &&
    centreY >= workArea.y &&
    centreY <= workArea.y + workArea.height
  );
}
