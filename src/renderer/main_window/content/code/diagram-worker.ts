import mermaid from "mermaid";
import type { DiagramAnswer, DiagramRequest } from "./draw-diagram.ts";

/** Draws without a document: whatever a diagram makes of its text can't reach the window. */
self.onmessage = async ({ data }: MessageEvent<DiagramRequest>) => {
  const { id, code, colors } = data;
  const answer: DiagramAnswer = await mermaid
    .render(`diagram-${id}`, code, {
      config: { securityLevel: "strict", theme: "base", themeVariables: colors },
    })
    .then(
      ({ svg, width, height }) => ({ id, drawing: { svg, width, height } }),
      () => ({ id }),
    );
  self.postMessage(answer);
};
