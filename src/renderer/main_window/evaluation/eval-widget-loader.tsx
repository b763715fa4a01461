import { type ComponentType, lazy } from "react";
import { useEvaluation } from "./evaluation-context.ts";

const ChatGPTEvalWidgets = lazy(() => import("./chatgpt-eval-widgets.tsx"));
const ClaudeEvalWidgets = lazy(() => import("./claude-eval-widgets.tsx"));
const EvernoteEvalWidgets = lazy(() => import("./evernote-eval-widgets.tsx"));
const RoamResearchEvalWidgets = lazy(() => import("./roam-research-eval-widgets.tsx"));
const TelegramEvalWidgets = lazy(() => import("./telegram-eval-widgets.tsx"));
const XTwitterEvalWidgets = lazy(() => import("./x-twitter-eval-widgets.tsx"));
const IMessageEvalWidgets = lazy(() => import("./imessage-eval-widgets.tsx"));
const ReadwiseEvalWidgets = lazy(() => import("./readwise-eval-widgets.tsx"));
const MboxEvalWidgets = lazy(() => import("./mbox-eval-widgets.tsx"));
const MarkdownEvalWidgets = lazy(() => import("./markdown-eval-widgets.tsx"));
const WordEvalWidgets = lazy(() => import("./word-eval-widgets.tsx"));
const CsvEvalWidgets = lazy(() => import("./csv-eval-widgets.tsx"));
const OtterEvalWidgets = lazy(() => import("./otter-eval-widgets.tsx"));
const LocalAiEvalWidgets = lazy(() => import("./local-ai-eval-widgets.tsx"));
const GeneralEvalWidgets = lazy(() => import("./general-eval-widgets.tsx"));

/** By the name of the data source. Each module is fetched when an import of its family is first looked at. */
const WIDGETS = new Map<string, ComponentType>(
  Object.entries({
    chatgpt: ChatGPTEvalWidgets,
    claude: ClaudeEvalWidgets,
    evernote: EvernoteEvalWidgets,
    "roam-research": RoamResearchEvalWidgets,
    telegram: TelegramEvalWidgets,
    "x-twitter": XTwitterEvalWidgets,
    imessage: IMessageEvalWidgets,
    "imessage-windows": IMessageEvalWidgets,
    readwise: ReadwiseEvalWidgets,
    mbox: MboxEvalWidgets,
    markdown: MarkdownEvalWidgets,
    word: WordEvalWidgets,
    csv: CsvEvalWidgets,
    otter: OtterEvalWidgets,
    "otter-docx": OtterEvalWidgets,
    "codex-local": LocalAiEvalWidgets,
    "claude-code-local": LocalAiEvalWidgets,
  }),
);

/** What the importer found in the source, as it matters for this kind of source. */
export function EvalWidgetLoader() {
  const { datasourceName } = useEvaluation().report;
  const Widgets = WIDGETS.get(datasourceName) ?? GeneralEvalWidgets;
  return <Widgets />;
}
