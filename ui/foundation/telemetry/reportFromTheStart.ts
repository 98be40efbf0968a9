// Imported before everything else, so that modules that fail while loading are reported too.
import { initRendererCrashReporting } from './crashReporting';

initRendererCrashReporting();
