// The export component: takes a job's properties and runs its export.
#pragma once

#include "contract/KavelEncoder.h"

std::unique_ptr<KavelExportComponent> NewExportComponent();
