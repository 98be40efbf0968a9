// Imported ahead of everything else, so that a part of the page that fails while it loads is reported too.
import { initRendererCrashReporting } from './crashReporting';

initRendererCrashReporting();
