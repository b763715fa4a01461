import type { ReactNode } from "react";
import type { ContentElement } from "../content-tree.ts";

export function CodeBlock({ children }: { element: ContentElement; children: ReactNode }) {
  return (
    <pre className="content-code">
      <code>{children}</code>
    </pre>
  );
}
