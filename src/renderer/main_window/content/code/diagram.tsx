/*
 * Draws the code of a diagram as a picture, with a switch to its source and a large view on click.
 * The drawing is asked for again when the code or the colour mode changes, and the old picture
 * stays until the new one is there. If none comes, the plain source takes the place of the whole
 * frame.
 */
import { CodeXml, Workflow } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Lightbox } from "../media/lightbox.tsx";
import { useColorMode } from "../use-color-mode.ts";
import { drawDiagram } from "./draw-diagram.ts";

interface DiagramProps {
  readonly code: string;
  /** The diagram as it is written, for readers who want that and for texts that can't be drawn. */
  readonly source: ReactNode;
}

export default function Diagram({ code, source }: DiagramProps) {
  const colorMode = useColorMode();
  // Undefined while the first drawing is awaited, null when none could be made, otherwise the SVG.
  const [drawing, setDrawing] = useState<string | null>();
  const [isLarge, setLarge] = useState(false);
  const [isSource, setSource] = useState(false);
  useEffect(() => {
    // A drawing for earlier code or colours may arrive late. The flag, which belongs to one run of
    // the effect, keeps it from replacing a newer one.
    let isCurrent = true;
    void drawDiagram(code, colorMode).then((found) => isCurrent && setDrawing(found ?? null));
    return () => {
      isCurrent = false;
    };
  }, [code, colorMode]);

  if (drawing === null) return source;
  // An image runs no scripts, follows no links and loads nothing.
  const picture = drawing && (
    <img src={`data:image/svg+xml,${encodeURIComponent(drawing)}`} alt={`Diagram: ${code}`} />
  );
  return (
    <div className="content-code">
      <div className="content-code-bar">
        <span>Diagram</span>
        <IconButton
          icon={isSource ? Workflow : CodeXml}
          label={isSource ? "Show the diagram" : "Show the code"}
          onClick={() => setSource(!isSource)}
        />
      </div>
      {isSource ? (
        <pre>
          <code>{code}</code>
        </pre>
      ) : (
        <button
          type="button"
          aria-label="Show the diagram large"
          disabled={!picture}
          onClick={() => setLarge(true)}
          className="content-diagram"
          style={{ height: heightOf(code) }}
        >
          {picture}
        </button>
      )}
      {isLarge && drawing && (
        <Lightbox name="Diagram" onClose={() => setLarge(false)}>
          {picture}
        </Lightbox>
      )}
    </div>
  );
}

/** Known before the diagram is drawn, so that the text below keeps its place. */
function heightOf(code: string): string {
  // Charts that run sideways grow slowly with their lines, others faster: 4 lines give 10rem for a
  // flat one and 13rem otherwise. The caps are 20rem and 28rem, the latter reached at 12 lines.
  // The header may stand on any line, not just the first.
  const lines = code.trim().split("\n").length;
  const isFlat = /^\s*(?:flowchart|graph)\s+(?:LR|RL)/m.test(code);
  return `${isFlat ? Math.min(20, 8 + lines / 2) : Math.min(28, 5 + lines * 2)}rem`;
}
