/*
 * Picks the widgets that suit the data source of an import and renders them. Each family of
 * sources has its own lazily imported module, and a map leads from the source's name to it.
 * Prefetching and rendering share one lookup, so what fetchWidgets loads is exactly what
 * EvalWidgetLoader shows later. Names that the map lacks get the general widgets.
 */
import { type LazyPart, lazyPart } from "../primitives/lazy-part.ts";
import { useEvaluation } from "./evaluation-context.ts";

/**
 * These are made once, at module level. Made during a render, each would be a new component type,
 * and React would remount the widgets and lose their state.
 */
const ChatGPTEvalWidgets = lazyPart(() => import("./chatgpt-eval-widgets.tsx"));
const ClaudeEvalWidgets = lazyPart(() => import("./claude-eval-widgets.tsx"));
const EvernoteEvalWidgets = lazyPart(() => import("./evernote-eval-widgets.tsx"));
const RoamResearchEvalWidgets = lazyPart(() => import("./roam-research-eval-widgets.tsx"));
const TelegramEvalWidgets = lazyPart(() => import("./telegram-eval-widgets.tsx"));
const XTwitterEvalWidgets = lazyPart(() => import("./x-twitter-eval-widgets.tsx"));
const IMessageEvalWidgets = lazyPart(() => import("./imessage-eval-widgets.tsx"));
const ReadwiseEvalWidgets = lazyPart(() => import("./readwise-eval-widgets.tsx"));
const MboxEvalWidgets = lazyPart(() => import("./mbox-eval-widgets.tsx"));
const OutlookEvalWidgets = lazyPart(() => import("./outlook-eval-widgets.tsx"));
const MarkdownEvalWidgets = lazyPart(() => import("./markdown-eval-widgets.tsx"));
const WordEvalWidgets = lazyPart(() => import("./word-eval-widgets.tsx"));
const PdfEvalWidgets = lazyPart(() => import("./pdf-eval-widgets.tsx"));
const CsvEvalWidgets = lazyPart(() => import("./csv-eval-widgets.tsx"));
const OtterEvalWidgets = lazyPart(() => import("./otter-eval-widgets.tsx"));
const LocalAiEvalWidgets = lazyPart(() => import("./local-ai-eval-widgets.tsx"));
/**
 * Stands outside the map, as it serves every name that has no entry there.
 */
const GeneralEvalWidgets = lazyPart(() => import("./general-eval-widgets.tsx"));

/** By the name of the data source. Each module is fetched when an import of its family is first looked at. */
const WIDGETS = new Map<string, LazyPart<object>>(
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
    "outlook-pst": OutlookEvalWidgets,
    markdown: MarkdownEvalWidgets,
    word: WordEvalWidgets,
    pdf: PdfEvalWidgets,
    csv: CsvEvalWidgets,
    otter: OtterEvalWidgets,
    "otter-docx": OtterEvalWidgets,
    "codex-local": LocalAiEvalWidgets,
    "claude-code-local": LocalAiEvalWidgets,
  }),
);

/**
 * Two names may share one part, as "otter" and "otter-docx" do, so fetching for one also serves
 * the other.
 */
const widgetsFor = (datasourceName: string) => WIDGETS.get(datasourceName) ?? GeneralEvalWidgets;

/** Has them ready when the report is. */
export const fetchWidgets = (datasourceName: string): Promise<void> => widgetsFor(datasourceName).fetch();

/** What the importer found in the source, as it matters for this kind of source. */
export function EvalWidgetLoader() {
  // Has to be rendered within an EvaluationContext, or useEvaluation throws. The capital letter
  // matters: JSX would take a lowercase name for an HTML element.
  const Widgets = widgetsFor(useEvaluation().report.datasourceName);
  return <Widgets />;
}
