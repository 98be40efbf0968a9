// What sets automated runs apart in the page.
import { E2E_QUERY_PARAM, E2E_QUERY_VALUE } from '@/shared/constants/app';

/** On only in automated runs: offers design mode and turns every feature in development on. */
export const isDevBuild: boolean =
  typeof location !== 'undefined' && new URLSearchParams(location.search).get(E2E_QUERY_PARAM) === E2E_QUERY_VALUE;
