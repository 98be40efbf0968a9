// The page's entry: puts the application on the page. Automated runs can look at the controls alone, under #gallery.
import { lazy, Suspense } from 'react';
import { createRoot } from 'react-dom/client';
import { isDevBuild } from './foundation/devBuild';

const Gallery = lazy(() => import('./views/gallery/Gallery').then(({ Gallery: component }) => ({ default: component })));

const element = document.getElementById('root');
if (!element) throw new Error('Root element #root not found');

createRoot(element).render(isDevBuild && location.hash === '#gallery' ? <Suspense><Gallery /></Suspense> : null);
