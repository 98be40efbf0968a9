// The page's entry point: renders the application.
import './foundation/telemetry/reportFromTheStart';
import { QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { fetchParts } from './foundation/kit/afterFirstScreen';
import { ignoreStrayPresses } from './foundation/kit/strayPresses';
import { hydrateWorkPanelTabs } from './foundation/panel/workPanelStores';
import { queryClient } from './foundation/queryClient';
import { initAnalyticsClient } from './foundation/telemetry/analytics';
import { initRendererAnalytics } from './foundation/telemetry/capture/appCapture';
import { startIdentity } from './foundation/telemetry/identity';
import { startRendererMemoryMonitor } from './foundation/telemetry/memoryMonitor';
import { App } from './views/App';

void startRendererMemoryMonitor();
initRendererAnalytics();
initAnalyticsClient();

void hydrateWorkPanelTabs();

ignoreStrayPresses();

const element = document.getElementById('root');
if (!element) throw new Error('Root element #root not found');

createRoot(element).render(
  <QueryClientProvider client={queryClient}>
    <App />
  </QueryClientProvider>,
);

startIdentity();

// The first screen is complete when its composer has been rendered and receives the focus.
document.addEventListener('focusin', () => requestIdleCallback(() => void fetchParts()), { once: true });
