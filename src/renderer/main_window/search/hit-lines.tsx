import { EntryLines } from "../reading/entry-lines.tsx";
import { SourceIcon } from "../reading/entry-summary.tsx";
import { useBeginning } from "../reading/use-beginning.ts";
import { type Hit, textOf } from "./hits.ts";
import { MarkedText } from "./marked-text.tsx";

interface HitLinesProps {
  readonly hit: Hit;
  readonly isPassage?: boolean;
}

/** An entry with what was found or chosen in it. Where that is its title, its first line says more. */
export function HitLines({ hit, isPassage = false }: HitLinesProps) {
  const { document, datastoreId, isTitle, excerpt, speaker, sourceName, time } = hit;
  const beginning = useBeginning(isTitle && !document.appointment ? { ...document, datastoreId } : undefined);
  return (
    <EntryLines
      icon={<SourceIcon of={hit} />}
      title={<MarkedText pieces={document.title} />}
      fullTitle={textOf(document.title)}
      from={speaker || beginning?.speaker}
      text={isTitle ? document.appointment || beginning?.text : <MarkedText pieces={excerpt} />}
      source={sourceName}
      time={time}
      isPassage={isPassage}
    />
  );
}
