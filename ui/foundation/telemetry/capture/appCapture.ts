// Connects the capture engine to this application's controls.
import { useEffect } from 'react';
import { useUiStore } from '../../stores/uiStore';
import { reportError } from '../crashReporting';
import { initAnalytics, watchBody, watchElements, watchOnClicks } from './engine';
import { clickHeuristics, dialogMutation, resolveSelectChangeEvent } from './heuristics';

/**
 * The engine calls this for each event, so the mode and window size are those of that moment. It
 * spreads the result before the event's own properties, which win if a name occurs in both.
 */
const resolveGlobalAttributes = () => ({
  appMode: useUiStore.getState().activeAppMode,
  windowWidth: window.innerWidth,
  windowHeight: window.innerHeight,
});

export const initRendererAnalytics = (): void =>
  initAnalytics({
    heuristics: { click: clickHeuristics, mutation: [dialogMutation] },
    globalAttributesResolver: resolveGlobalAttributes,
    globalErrorHandler: reportError,
  });

/** Watches the window while the calling screen is mounted. */
export const useAppAnalyticsAutoCapturing = (): void =>
  useEffect(() => {
    // The watchers look up the heuristics when something happens, not here. Until
    // initRendererAnalytics has run, clicks and dialogs therefore produce no events.
    const stops = [
      watchOnClicks(document.body),
      watchBody(document.body),
      watchElements(document, 'change', resolveSelectChangeEvent),
    ];
    return () => stops.forEach((stop) => stop());
  }, []);
