import { memo, useMemo, useState } from "react";
import "../../content/content.css";
import { ContentNodes } from "../../content/content-nodes.tsx";
import { OpenAddressContext } from "../../content/links/open-address-context.ts";
import { GrowingMarkdown, type Section } from "../markdown/growing-markdown.ts";
import { askToOpen } from "./written-address.ts";

interface AnswerTextProps {
  readonly text: string;
  /** Whether more of it comes. */
  readonly isGrowing?: boolean;
}

/** What the assistant wrote. Only what has changed is drawn anew. */
export const AnswerText = memo(function AnswerText({ text, isGrowing = false }: AnswerTextProps) {
  const [markdown] = useState(() => new GrowingMarkdown());
  const sections = useMemo(() => markdown.read(text, isGrowing), [markdown, text, isGrowing]);
  return (
    <OpenAddressContext value={askToOpen}>
      <div dir="auto" className="content text-base select-text">
        {sections.map((section, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a text only grows at its end
          <AnswerSection key={index} section={section} />
        ))}
      </div>
    </OpenAddressContext>
  );
});

const AnswerSection = memo(function AnswerSection({ section }: { readonly section: Section }) {
  return <ContentNodes nodes={section} />;
});
