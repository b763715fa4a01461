import mermaid from "mermaid";
import type { DiagramTask } from "./draw-diagram.ts";

/** Draws without a document: whatever a diagram makes of its text can't reach the window. */
self.onmessage = async ({ data: { code, colors } }: MessageEvent<DiagramTask>) => {
  const drawing: string | undefined = await mermaid
    .render("diagram", code, { config: { securityLevel: "strict", theme: "base", themeVariables: colors } })
    .then(
      ({ svg }) => svg,
      () => undefined,
    );
  self.postMessage(drawing);
};
