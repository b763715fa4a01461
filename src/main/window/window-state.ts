import { z } from "zod";

const BoundsSchema = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() });

/** How a window looked when it was last seen. */
export const WindowStateSchema = z.object({
  bounds: BoundsSchema.optional(),
  isMaximized: z.boolean().optional(),
  isFullScreen: z.boolean().optional(),
  displayId: z.string().optional(),
  zoomFactor: z.number().optional(),
  /** Anything but false lets the window open at default bounds. */
  firstTime: z.boolean().optional(),
});

export type WindowState = z.infer<typeof WindowStateSchema>;
