import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import {
  ModeSessionProvider,
  TimelineSessionProvider,
  useSessionRow,
  useSessionStore,
  useTimelineSessionReadOnly,
} from './modeSession';
import { emptySession } from './sessionRecord';
import { withUserMessage } from './steering';
import { testSession } from './testing/testSession';

afterEach(cleanup);

it('renders only the row that changed, however many there are', () => {
  const { id, store, actions, emit, session } = testSession();
  const drawn: string[] = [];
  const Row = ({ message }: { message: string }) => {
    const text = useSessionRow('messages', message)?.text;
    drawn.push(message);
    return <p data-testid={message}>{text}</p>;
  };
  const Rows = () =>
    useSessionStore(({ sessions }) => sessions[id]!.timeline).map((row) => <Row key={row.id} message={row.id} />);

  for (let n = 0; n < 300; n++) actions.addUserMessage(id, `message ${n}`);
  actions.setActiveSession(id);
  emit({ type: 'streamStart' }, { type: 'streamToken', messageId: 'reply', token: 'Hello' });
  render(
    <ModeSessionProvider value={{ store, scope: 'chat' }}>
      <Rows />
    </ModeSessionProvider>,
  );
  expect(drawn).toHaveLength(301);
  drawn.length = 0;
  act(() => emit({ type: 'streamToken', messageId: 'reply', token: ' there' }));
  act(() => actions.setDraft(id, 'typing'));
  expect([drawn, screen.getByTestId('reply').textContent]).toEqual([['reply'], 'Hello there']);
  act(() => actions.dropUndeliverableMessage(id, session().timeline[0]!.id));
  expect(screen.queryByText('message 0')).toBeNull();
});

it('shows another session read-only in place of the active one', () => {
  const { id, store, actions } = testSession();
  actions.addUserMessage(id, 'of the store');
  actions.setActiveSession(id);
  const Shown = () => {
    const session = useSessionStore(({ sessions, activeSessionId }) => sessions[activeSessionId!]!);
    const text = useSessionRow('messages', session.timeline[0]!.id)?.text;
    return <p>{`${text}, ${useTimelineSessionReadOnly()}`}</p>;
  };
  const child = withUserMessage(emptySession('child'), 'of the child');
  render(
    <ModeSessionProvider value={{ store, scope: 'chat' }}>
      <Shown />
      <TimelineSessionProvider session={child}>
        <Shown />
      </TimelineSessionProvider>
    </ModeSessionProvider>,
  );
  expect(screen.getAllByText(/./, { selector: 'p' }).map(({ textContent }) => textContent)).toEqual([
    'of the store, false',
    'of the child, true',
  ]);
  expect(() => render(<Shown />)).toThrow('useSessionStore must be used inside a <ModeSessionProvider>');
});
