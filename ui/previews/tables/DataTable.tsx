// The grid that shows every table of text.
import type { TableModel } from './tableModel';

interface DataTableProps {
  model: TableModel;
  /** In pixels: the grid grows with its rows up to here. Without it, it fills its parent. */
  maxHeight?: number;
}

export const DataTable = ({ model, maxHeight }: DataTableProps) => (
  <div className="h-full overflow-auto" style={{ maxHeight }}>
    <table>
      <tbody>
        {model.rows.map((cells, index) => (
          <tr key={index}>
            <td>{cells.join(' ')}</td>
          </tr>
        ))}
      </tbody>
    </table>
  </div>
);
