// A single line that is shortened in the middle, because the ends of names and paths say the most.
import { beginningOf } from '@/shared/utils/truncate';
import { USER_CONTENT } from '../telemetry/capture/testIds';

const TAIL_CHARS = 20;
const MIN_HEAD_CHARS = 8;

export function MiddleEllipsisText({ text }: { text: string }) {
  if (text.length <= TAIL_CHARS + MIN_HEAD_CHARS) {
    return (
      <span {...USER_CONTENT} className="truncate">
        {text}
      </span>
    );
  }
  const head = beginningOf(text, text.length - TAIL_CHARS);
  return (
    // The text may be divided at a blank, which would otherwise disappear.
    <span {...USER_CONTENT} dir="auto" className="flex min-w-0 whitespace-pre">
      <span className="min-w-8 shrink-1000000 overflow-hidden text-ellipsis">{head}</span>
      {/* If there isn't even room for this part, its start is cut off. */}
      <span className="flex justify-end overflow-hidden">{text.slice(head.length)}</span>
    </span>
  );
}
