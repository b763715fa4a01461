import type { ReactNode } from "react";

interface AsideProps {
  readonly title: ReactNode;
  /** "none" for what can't be folded. */
  readonly fold?: "open" | "closed" | "none";
  readonly children: ReactNode;
}

/** What stands beside the text proper: a callout, or what an assistant thought and did. */
export const Aside = ({ title, fold = "closed", children }: AsideProps) =>
  fold === "none" ? (
    <aside dir="auto" className="content-aside">
      {title && <p className="content-aside-title">{title}</p>}
      {children}
    </aside>
  ) : (
    <details dir="auto" className="content-aside" open={fold === "open"}>
      <summary>{title}</summary>
      {children}
    </details>
  );
