// Detects automated runs in the page.
import { E2E_QUERY_PARAM, E2E_QUERY_VALUE } from '@/shared/constants/app';

/** True only in automated runs. It enables design mode and every feature in development. */
export const isDevBuild: boolean =
  typeof location !== 'undefined' && new URLSearchParams(location.search).get(E2E_QUERY_PARAM) === E2E_QUERY_VALUE;
