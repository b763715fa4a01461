import mermaid from "mermaid";
import type { DiagramTask, Drawing } from "./draw-diagram.ts";

/** Draws without a document: whatever a diagram makes of its text can't reach the window. */
self.onmessage = async ({ data: { code, colors } }: MessageEvent<DiagramTask>) => {
  const drawing: Drawing | undefined = await mermaid
    .render("diagram", code, {
      config: { securityLevel: "strict", theme: "base", themeVariables: colors },
    })
    .then(
      ({ svg, width, height }) => ({ svg, width, height }),
      () => undefined,
    );
  self.postMessage(drawing);
};
